/*
 * Hands out the program's one Wishes object, made at first use.
 */
#include "sevo/shell/wishes.h"

Wishes& GetWishes() {
  static Wishes wishes;
  return wishes;
}
