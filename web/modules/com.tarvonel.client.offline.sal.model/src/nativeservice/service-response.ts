import { KLOR } from "#lib/utils";
import type { CommandParameters } from "./abstract-client.ts";

/** What the container answered, converted for the caller of the request. */
export interface ServiceResponse {
  /** False, "false" or no value means a failure; `data` then holds the reason. */
  success?: boolean | string;
  data?: unknown;
  headers?: Record<string, string>;
  /** The HTTP status. */
  status?: number;
  fileLocation?: string | [];
  /** Why the device doesn't reveal its position. */
  permission?: string;
  /** The parameters of the command. */
  parameters?: CommandParameters;
  /** Nothing was sent, since the application runs in a test without a container. */
  test?: true;
}

export function hasSucceeded({ success }: ServiceResponse): boolean {
  return Boolean(success) && success !== "false";
}

/** The error of a failed request, for code that awaits it. */
export class ServiceRequestError extends Error {
  constructor(readonly response: ServiceResponse) {
    const { data } = response;
    super((typeof data === "string" ? data : JSON.stringify(data)) || "The device gave no reason");
  }
}

/**
 * Reads an answer whose texts may hold bare line breaks, which JSON doesn't allow. Each run of them becomes "&#10;", as
 * stored scripts carry it.
 */
export function readJsonWithLineBreaks(text: string): unknown {
  const hasLineBreaks = text.includes("\n") || text.includes("\r"); // a single search for both takes forty times as long
  const escaped = hasLineBreaks ? text.replace(/[\r\n]+/g, "&#10;") : text;
  const read = KLOR.toObject(escaped);
  return read === escaped ? text : read;
}
