/** Conversations at the org. */
export {};
