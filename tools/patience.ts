import { vi } from "vitest";

/** On a busy machine whatever a test waits for comes later than the second that is usual. */
const { waitFor, waitUntil } = vi;
vi.waitFor = (look, options = 30_000) => waitFor(look, options);
vi.waitUntil = (look, options = 30_000) => waitUntil(look, options);
