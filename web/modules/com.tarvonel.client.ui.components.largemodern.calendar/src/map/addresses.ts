import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { EventAddress } from "#toolkit/calendar/events/event-record";

/** The address as the map service gets it, always in three lines. */
export function addressText({ street, city, state, zipcode, country }: EventAddress): string {
  return `${street ?? ""}\n${city ?? ""}, ${state ?? ""}\n${country ?? ""} ${zipcode ?? ""}`;
}

/** The address for people, without commas and lines for parts that are missing. */
export function readableAddress({ street, city, state, zipcode, country }: EventAddress): string {
  const lines = [street, [city, state].filter(Boolean).join(", "), [country, zipcode].filter(Boolean).join(" ")];
  return lines.filter(Boolean).join("\n");
}

/**
 * The address where the technician starts and ends the day, if it is complete. Some syncs store its parts in the user, others
 * in the user's `address`.
 */
export function homeAddress(user: UserInfo): string | undefined {
  const parts = (user["street"] ? user : (user["address"] ?? {})) as Record<string, string | undefined>;
  const { street, city, state, country, zip } = parts;
  if (!street || !city || !state || !country || !zip) return undefined;
  return addressText({ street, city, state, country, zipcode: zip });
}
