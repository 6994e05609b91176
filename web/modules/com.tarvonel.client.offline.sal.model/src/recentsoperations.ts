/** Records that were opened or created lately. */
export {};
