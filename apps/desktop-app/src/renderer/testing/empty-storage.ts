/** All test files run in the same browser. Without this, each file would find what the previous file has stored. */
localStorage.clear();
