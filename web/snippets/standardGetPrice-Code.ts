// the first of the two pieces ends with travel lines, so they come first
import "./get-price/travel.ts";
import { entitleByServicedProduct } from "./get-price/by-serviced-product.ts";
import { start } from "./get-price/start.ts";

start(entitleByServicedProduct);
