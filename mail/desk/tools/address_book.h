// An address book in memory, between reading its file and writing it back.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "spool/mail/recipients.h"

class address_book {
  public:
    explicit address_book(list_scope whose);  // reads the file

    static std::string path_of(list_scope whose);
    void sort();  // by name and address, whatever their case
    // Another entry than `except` with this address, in any case; null when there is none.
    const address_book_entry* find(std::string_view address,
                                   const address_book_entry* except = nullptr) const;
    // Stores what was changed since the reading; false after a message. The caller holds the public book's
    // lock.
    bool write();

    const list_scope scope;
    std::vector<address_book_entry> entries;

  private:
    std::vector<address_book_entry> as_read;
};
