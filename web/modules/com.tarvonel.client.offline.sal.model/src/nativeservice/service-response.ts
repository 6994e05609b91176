import { KLOR } from "#lib/utils";
import type { CommandParameters } from "./abstract-client.ts";

/** What the container answered, in the form that fits the request. */
export interface ServiceResponse {
  /** False, the text "false" and nothing at all are a failure, and then `data` holds its reason. */
  success?: boolean | string;
  data?: unknown;
  headers?: Record<string, string>;
  /** The HTTP status. */
  status?: number;
  fileLocation?: string | [];
  /** Why the device doesn't tell its position. */
  permission?: string;
  /** What was asked. */
  parameters?: CommandParameters;
  /** Nothing was sent, since the application runs for a test without a container. */
  test?: true;
}

export function hasSucceeded({ success }: ServiceResponse): boolean {
  return Boolean(success) && success !== "false";
}

/** A failed request, for those who await it. */
export class ServiceRequestError extends Error {
  constructor(readonly response: ServiceResponse) {
    const { data } = response;
    super((typeof data === "string" ? data : JSON.stringify(data)) || "The device gave no reason");
  }
}

/**
 * Reads an answer whose texts may hold bare line breaks, which JSON does not know. Each run of them becomes "&#10;", as
 * stored scripts carry it.
 */
export function readJsonWithLineBreaks(text: string): unknown {
  const hasLineBreaks = text.includes("\n") || text.includes("\r"); // one search for both takes forty times as long
  const escaped = hasLineBreaks ? text.replace(/[\r\n]+/g, "&#10;") : text;
  const read = KLOR.toObject(escaped);
  return read === escaped ? text : read;
}
