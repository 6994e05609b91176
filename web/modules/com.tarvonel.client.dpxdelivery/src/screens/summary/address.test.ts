/*
 * Checks the markup that `addressOf` makes of a place: line breaks within the street, missing
 * parts, escaped text, and an empty result when a place has a name, country or latitude but none
 * of the four address parts.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { addressOf } from "./address.ts";

const KIEL = { city: "Kiel", state: "SH", zipcode: "24103" };

it.each([
  [
    "each line of the street",
    { street: "Gate 2\nHolstenstrasse 10", ...KIEL },
    "Gate 2<br>Holstenstrasse 10<br>Kiel, SH 24103",
  ],
  ["no gap for a missing state", { street: "Hafen 1", city: "Kiel", zipcode: "24103" }, "Hafen 1<br>Kiel, 24103"],
  ["a lone zip code", { zipcode: "24103" }, "24103"],
  ["texts, not markup", { street: "<b>Gate</b>" }, "&lt;b&gt;Gate&lt;/b&gt;"],
  ["nothing without an address", { name: "Northfield Dairy", country: "Germany", latitude: "54.3" }, ""],
])("shows %s", (_, place, address) => {
  expect(addressOf(place)).toBe(address);
});
