/** The technician's own tasks. */
export {};
