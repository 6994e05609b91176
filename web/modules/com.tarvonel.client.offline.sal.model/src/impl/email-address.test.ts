/*
 * Checks which texts pass as an address, from a quoted name at a bracketed number to doubled dots
 * and one-letter endings.
 */
import { expect, it } from "vitest";
import { isEmailAddress } from "./email-address.ts";

it.each<[string, boolean]>([
  ["ann.lee@acme.example", true],
  ['"ann lee"@[10.0.0.999]', true],
  ["ann..lee@acme.example", false],
  [".ann@acme.example", false],
  ["ann@acme", false],
  ["ann@acme.x", false],
  ["", false],
])("takes %j for an e-mail address: %s", (text, expected) => expect(isEmailAddress(text)).toBe(expected));
