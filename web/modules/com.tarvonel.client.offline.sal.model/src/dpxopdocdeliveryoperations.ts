/** Reads what an output document shows, and stores what was signed. */
export {};
