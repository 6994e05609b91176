/** The same as standardGetPrice.ts, but for offices where each serviced product may have a contract or warranty of its own. */
// stored in two pieces: the first one ends with travel.ts, and has everything that prices a line
import "./get-price/parts.ts";
import "./get-price/labour.ts";
import "./get-price/expenses.ts";
import "./get-price/travel.ts";
import { entitleByServicedProduct } from "./get-price/by-serviced-product.ts";
import { start } from "./get-price/start.ts";

start(entitleByServicedProduct);
