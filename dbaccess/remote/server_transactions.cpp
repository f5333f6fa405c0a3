// Transactions on file servers. Each server ends its part by itself, so one can fail when others have
// committed.
//
// 1. Where several machines have parts, all servers must answer before the first one commits. The program's
//    own machine, which can't be lost, is the last.
// 2. Until a server has committed, any failure rolls all parts back. From then on the others commit whatever
//    happens: the fewest parts are missing, and the program is told which.
// 3. A server that is lost while it commits may have done so. Nobody can tell.
#include <cerrno>

#include "dbaccess/remote/server_connection.h"
#include "dbaccess/remote/server_format.h"
#include "lib/scoped_value.h"

namespace {

enum class answer { done, refused, lost };

}  // namespace

// The program goes on when the server is lost: the other machines must hear of it first.
static answer ask(const server_slot& slot, io_op op, io_mode mode = 0) {
    const scoped_value<bool> tells_loss(net_tells_loss, true);
    const int number = static_cast<int>(&slot - net_slots.data());
    try {
        return io_net(0, {.op = op, .mode = slot_mode(number) | mode}) == 0 ? answer::done : answer::refused;
    } catch (const server_lost&) {
        return answer::lost;
    }
}

int io_net_begin() {
    if (use_network < 0) conn_server();
    const auto takes_part = [](const server_slot& slot) {
        return slot.connected() || (use_network == 1 && &slot == &net_slots[0]);
    };
    for (auto& slot : net_slots) {
        forget_if_lost(slot);
        if (!takes_part(slot)) continue;
        const int number = static_cast<int>(&slot - net_slots.data());
        const int result = io_net(0, {.op = io_op::begin, .mode = slot_mode(number)});
        if (result == 0) continue;
        const scoped_value<int> kept_iserrno(iserrno);
        for (const auto& begun : std::span(net_slots).first(number))
            if (begun.connected()) ask(begun, io_op::roll_back);
        return result;
    }
    return 0;
}

int io_net_rollback() {
    int error = iserrno, result = 0;
    for (const auto& slot : net_slots) {
        if (!slot.connected() || ask(slot, io_op::roll_back) == answer::done) continue;
        result = -1;
        error = iserrno;
    }
    iserrno = error;
    return result;
}

// The shortest question. It finds out a server that has vanished without a word.
static bool is_there(const server_slot& slot) {
    return ask(slot, io_op::level, net_field_lists | net_row_ids) != answer::lost;
}

static answer commit_on(const server_slot& slot) {
    if (!has_hung_up(slot) || is_there(slot)) return ask(slot, io_op::commit);
    return answer::refused;  // it was lost before
}

static void add_name(std::string& names, const std::string& host) {
    names += (names.empty() ? "SERVER " : ", SERVER ") + host;
}

net_commit io_net_commit(unsigned parts, bool part_here) {
    const auto has_part = [&](const server_slot& slot) { return parts >> (&slot - net_slots.data()) & 1; };
    const bool several = part_here || (parts & (parts - 1)) != 0;
    for (const auto& slot : net_slots)
        if (several && has_part(slot) && !is_there(slot)) return {.error = iserrno};
    net_commit commit;
    for (const auto& slot : net_slots) {
        if (!has_part(slot)) continue;
        const answer came = commit_on(slot);
        commit.any |= came == answer::done;
        if (came == answer::done) continue;
        commit.error = iserrno;
        if (commit.any || came == answer::lost) add_name(commit.doubtful, slot.host);
        if (!commit.any) return commit;
    }
    for (const auto& slot : net_slots)
        if (slot.connected() && !has_part(slot)) ask(slot, io_op::commit);
    return commit;
}
