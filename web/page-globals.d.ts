/** Available to pages and their own scripts once the framework has run. */
declare var KLOR: import("./com.tarvonel.client.lib/src/utils.ts").Klor;
