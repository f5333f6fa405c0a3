// An address book in memory, between reading its file and writing it back.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "spool/mail/recipients.h"

class mail_lock;

class address_book {
  public:
    // Reads the user's own file, or the public one for a caller who holds its lock.
    explicit address_book(const mail_lock* public_lock = nullptr);

    static std::string path_of(list_scope whose);
    void sort();  // by name and address, whatever their case
    // Another entry than `except` with this address, in any case; null when there is none.
    const address_book_entry* find(std::string_view address,
                                   const address_book_entry* except = nullptr) const;
    bool write();  // stores what was changed since the reading; false after a message

    const list_scope scope;
    std::vector<address_book_entry> entries;

  private:
    const mail_lock* const public_lock;
    std::vector<address_book_entry> as_read;
};
