/** Test files run one after the other in the same browser, and would find what the one before has stored. */
localStorage.clear();
