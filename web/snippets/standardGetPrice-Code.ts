/** The same as standardGetPrice.ts for offices that cover each serviced product by a contract or warranty of its own. */
// the first of the two pieces holds what prices a line, down to travel
import "./get-price/parts.ts";
import "./get-price/labour.ts";
import "./get-price/expenses.ts";
import "./get-price/travel.ts";
import { entitleByServicedProduct } from "./get-price/by-serviced-product.ts";
import { start } from "./get-price/start.ts";

start(entitleByServicedProduct);
