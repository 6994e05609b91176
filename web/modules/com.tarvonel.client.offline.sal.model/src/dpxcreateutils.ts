/** Which processes make new records. */
export {};
