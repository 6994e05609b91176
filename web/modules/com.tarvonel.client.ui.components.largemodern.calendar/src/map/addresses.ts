import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { EventAddress } from "#toolkit/calendar/events/event-record";

/** What the map service is asked for: always three lines. */
export function addressText({ street = "", city = "", state = "", zipcode = "", country = "" }: EventAddress): string {
  return `${street}\n${city}, ${state}\n${country} ${zipcode}`;
}

/** The same for people, who don't want to read what isn't there. */
export function readableAddress({ street, city, state, zipcode, country }: EventAddress): string {
  const lines = [street, [city, state].filter(Boolean).join(", "), [country, zipcode].filter(Boolean).join(" ")];
  return lines.filter(Boolean).join("\n");
}

/** Where the technician starts and ends the day, if all of it is known. Some syncs keep it in one part, others in five. */
export function homeAddress(user: UserInfo): string | undefined {
  const parts = (user["street"] ? user : (user["address"] ?? {})) as Record<string, string | undefined>;
  const { street, city, state, country, zip } = parts;
  if (!street || !city || !state || !country || !zip) return undefined;
  return addressText({ street, city, state, country, zipcode: zip });
}
