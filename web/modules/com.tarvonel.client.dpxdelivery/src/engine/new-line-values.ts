import type { FlatLine } from "./binding.ts";
import type { DPXPageModel } from "./page-model.ts";

/** Fills new lines with what the configuration has for them. */
export async function completeNewLines(_model: DPXPageModel, _lines: FlatLine[], _path: string): Promise<void> {}
