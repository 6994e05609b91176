import { withParameters } from "#lib/utils";
import type { CustomUrl } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";

/** The words that the office may use for a parameter, with their current values. */
export interface Words {
  "KLOR.GEARLENSWORKORDERID": string;
  "KLOR.USERNAME": string;
  "KLOR.DATAACCESSAPIKEY": string;
}

/** An address configured by the office, with its parameters filled in from a record. */
export function addressFor(
  { targetURL = "", urlParameters = [] }: CustomUrl,
  record: Record<string, unknown>,
  words: Words,
): string {
  if (!targetURL || urlParameters.length === 0) return targetURL;
  const pairs = urlParameters.map(({ name, parameterType, value }) => {
    const told =
      parameterType === "Field Name" ? record[value] : meaningOf(parameterType === "Value" ? value : null, words);
    return `${encodeURIComponent(name)}=${encodeURIComponent(String(told ?? ""))}`;
  });
  return withParameters(`${targetURL.includes(":") ? "" : "http://"}${targetURL}`, pairs.join("&"));
}

function meaningOf(value: string | null, words: Words): string | null {
  const word = value?.toUpperCase() ?? "";
  return word in words ? words[word as keyof Words] : value;
}
