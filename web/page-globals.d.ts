/** What pages and their own scripts find on the global object once the framework has run. */
declare var KLOR: import("./com.tarvonel.client.lib/src/utils.ts").Klor;
