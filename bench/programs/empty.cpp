/*
 * Exits at once, leaving process start and standard stream set-up.
 */
#include <iostream>

int main() {}
