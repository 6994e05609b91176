/**
 * Prices the work order of the open page, as a code snippet. One contract or warranty holds for the whole order. `get-price` has a file
 * for each kind of line: parts, labour, expenses and travel. What a contract or a warranty pays of a line stands in coverage.ts.
 */
import { entitleByOrder } from "./get-price/by-order.ts";
import { start } from "./get-price/start.ts";

start(entitleByOrder);
