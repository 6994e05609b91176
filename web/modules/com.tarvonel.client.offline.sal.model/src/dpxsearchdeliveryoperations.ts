/** Searches on the device and on the server. */
export {};
