/** What a technician can create. */
export {};
