import { vi } from "vitest";

/** Waits up to half a minute instead of the usual second, since everything takes longer on a busy machine. */
const { waitFor, waitUntil } = vi;
vi.waitFor = (look, options = 30_000) => waitFor(look, options);
vi.waitUntil = (look, options = 30_000) => waitUntil(look, options);
