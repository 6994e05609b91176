/*
 * Turns records of posts and comments into the JSON that clients of the feed get. Both kinds share
 * the helpers for people, texts, dates and ages. A post receives its comments as a finished page,
 * so finding and cutting them stays with the caller.
 */
import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";
import { escaped } from "#org/soap/xml";

export interface Page<Item> {
  items: Item[];
  nextPageUrl?: string | null;
}

export function postJson(crm: Crm, post: CrmRecord, comments: Page<object>) {
  return {
    id: post.Id,
    body: bodyOf(post["Body"]),
    actor: personOf(crm, post),
    createdDate: dateOf(post["CreatedDate"]),
    modifiedDate: dateOf(post["LastEditDate"] ?? post["CreatedDate"]),
    relativeCreatedDate: ageOf(post["CreatedDate"]),
    capabilities: {
      edit: { lastEditedDate: dateOf(post["LastEditDate"]), relativeLastEditedDate: ageOf(post["LastEditDate"]) },
      comments: { page: comments },
    },
  };
}

export function commentJson(crm: Crm, comment: CrmRecord) {
  return {
    id: comment.Id,
    body: bodyOf(comment["CommentBody"]),
    user: personOf(crm, comment),
    createdDate: dateOf(comment["CreatedDate"]),
    relativeCreatedDate: ageOf(comment["CreatedDate"]),
    capabilities: { edit: { lastEditedDate: null, relativeLastEditedDate: null } },
    feedElement: { id: comment["FeedItemId"] },
  };
}

function personOf(crm: Crm, { CreatedById }: CrmRecord) {
  return { id: CreatedById, displayName: escaped(crm.find(CreatedById)?.["Name"]) };
}

/** The text as a whole and in pieces: addresses and words after "#" are links. All of it is escaped for a web page. */
function bodyOf(value: Value = "") {
  // The brackets in the pattern make split keep the links too, and filter drops empty pieces: "See
  // #oil" gives "See ", "#oil" and "", of which two remain.
  const text = String(value);
  const messageSegments = text
    .split(/(https?:\/\/\S+|#\w+)/)
    .filter(Boolean)
    .map((piece) => {
      const text = escaped(piece);
      if (piece.startsWith("http")) return { type: "Link", text, url: text };
      return { type: piece.startsWith("#") ? "Hashtag" : "Text", text };
    });
  return { text: escaped(text), messageSegments };
}

/**
 * A field that the record lacks arrives as undefined and counts as null.
 */
function dateOf(moment: Value = null): string | null {
  return moment ? new Date(String(moment)).toISOString() : null;
}

/**
 * Longest first, because ageOf takes the first unit that fits into the age.
 */
const UNITS: [Intl.RelativeTimeFormatUnit, number][] = [
  ["day", 86_400_000],
  ["hour", 3_600_000],
  ["minute", 60_000],
];
const ages = new Intl.RelativeTimeFormat("en", { numeric: "auto" });

/** "2 days ago" */
function ageOf(moment: Value = null): string | null {
  if (!moment) return null;
  const age = Date.now() - Date.parse(String(moment));
  // An age of 26 hours fits a day, is rounded down to 1 and reads "yesterday". Below a minute no
  // unit fits, so it becomes 0 minutes, "this minute".
  const [unit, length] = UNITS.find(([, each]) => age >= each) ?? ["minute", 60_000];
  return ages.format(-Math.floor(age / length), unit);
}
