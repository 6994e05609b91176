import { entitleByOrder } from "./get-price/by-order.ts";
import { start } from "./get-price/start.ts";

start(entitleByOrder);
