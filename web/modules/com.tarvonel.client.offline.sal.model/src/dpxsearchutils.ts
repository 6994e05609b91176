/** What searches are made of, and the service that opens records. */
export {};
