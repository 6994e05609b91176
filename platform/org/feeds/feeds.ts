/*
 * Serves the posts about a record and the comments on them: two addresses read page by page, two
 * others add something. Each handler first gets the Crm for its request and does all its finding
 * and inserting through it. Lists are sorted as a whole before a page is cut out, and "page" in an
 * address is the number of records to skip, not the number of a page.
 */
import type { FastifyInstance } from "fastify";
import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";
import { commentJson, type Page, postJson } from "#org/feeds/feed-json";
import { Refusal } from "#org/refusal";
import { crmFor, type State } from "#org/state";

type Asked = {
  Params: { version: string; id: string };
  Querystring: { pageSize?: string; page?: string };
  Body?: string;
};

/** How many comments come with a post. Clients ask for the others. */
const COMMENTS_WITH_POST = 3;
const MOST_ON_PAGE = 100;

/** What colleagues write about a record: posts with their comments, page by page. */
export function answerFeeds(server: FastifyInstance, state: State): void {
  const feeds = "/services/data/:version/chatter";
  const comments = `${feeds}/feed-elements/:id/capabilities/comments/items`;

  server.get<Asked>(`${feeds}/feeds/record/:id/feed-elements`, (request) => {
    const crm = crmFor(request, state);
    const posts = newestFirst(crm.whereAny("FeedItem", "ParentId", [request.params.id]));
    const { items, nextPageUrl } = pageOf(posts, request);
    // Comments are looked up only for the posts on this page, not for all posts of the record.
    const elements = items.map((post) => postJson(crm, post, commentsWith(crm, post, request.params.version)));
    return { elements, nextPageUrl };
  });

  server.get<Asked>(comments, (request) => {
    const crm = crmFor(request, state);
    const { items, nextPageUrl } = pageOf(commentsOf(crm, request.params.id), request);
    return { items: items.map((comment) => commentJson(crm, comment)), nextPageUrl };
  });

  server.post<Asked>(`${feeds}/feed-elements`, (request) => {
    const crm = crmFor(request, state);
    // An empty request counts as "{}", so it ends in the refusal of textOf rather than in a parse
    // error.
    const { subjectId, ...post } = JSON.parse(request.body || "{}");
    return postJson(crm, crm.insert("FeedItem", { ParentId: subjectId, Body: textOf(post) }), { items: [] });
  });

  server.post<Asked>(comments, (request) => {
    const crm = crmFor(request, state);
    const CommentBody = textOf(JSON.parse(request.body || "{}"));
    return commentJson(crm, crm.insert("FeedComment", { FeedItemId: request.params.id, CommentBody }));
  });
}

function textOf({ body }: { body?: { messageSegments?: { text?: string }[] } }): string {
  const text = body?.messageSegments?.map((segment) => segment.text ?? "").join("") ?? "";
  // Blanks alone are refused, but a text that passes keeps the blanks around it.
  if (!text.trim()) throw new Refusal(400, "Please write something");
  return text;
}

function pageOf(records: CrmRecord[], { url, query }: { url: string; query: Asked["Querystring"] }): Page<CrmRecord> {
  // A size that is missing, 0 or not a number becomes 25, and one above the limit is cut to 100.
  const size = Math.min(Number(query.pageSize) || 25, MOST_ON_PAGE);
  const start = Number(query.page) || 0;
  // With 3 records and a size of 2, the first page ends at 2 and links to page=2. The second ends
  // at 4, past the last record, so its next address is null.
  const end = start + size;
  const next = `${url.split("?")[0]}?pageSize=${size}&page=${end}`;
  return { items: records.slice(start, end), nextPageUrl: end < records.length ? next : null };
}

function commentsWith(crm: Crm, { Id }: CrmRecord, version: string): Page<object> {
  const comments = commentsOf(crm, Id);
  // Skips exactly the comments that came with the post. As no size is given, pageOf uses its
  // default for the rest.
  const next = `/services/data/${version}/chatter/feed-elements/${Id}/capabilities/comments/items?page=${COMMENTS_WITH_POST}`;
  return {
    items: comments.slice(0, COMMENTS_WITH_POST).map((comment) => commentJson(crm, comment)),
    nextPageUrl: comments.length > COMMENTS_WITH_POST ? next : null,
  };
}

function commentsOf(crm: Crm, postId: string): CrmRecord[] {
  // Comments run from oldest to newest, unlike posts, so those that come with a post are its
  // earliest.
  return newestFirst(crm.whereAny("FeedComment", "FeedItemId", [postId])).reverse();
}

/**
 * Reorders the given array itself, so pass only a list whose order nobody else relies on. Dates
 * are compared as texts, which works because moments sort by time in that form.
 */
function newestFirst(records: CrmRecord[]): CrmRecord[] {
  return records.reverse().sort((a, b) => (String(a["CreatedDate"]) < String(b["CreatedDate"]) ? 1 : -1));
}
