/**
 * Prices the work order of the open page, as a code snippet. One contract or warranty applies to the whole order.
 * `get-price` has a file for each kind of line: parts, labour, expenses and travel. See coverage.ts for what a contract
 * or warranty pays.
 */
import { entitleByOrder } from "./get-price/by-order.ts";
import { start } from "./get-price/start.ts";

start(entitleByOrder);
