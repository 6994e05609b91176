import { KLOR, unescapeMarkup } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { RequestBase } from "../utils/request-base.ts";
import { askDevice, askServer } from "../utils/requests.ts";

const CHATTER = "/services/data/v35.0/chatter";
const LARGEST_PAGE = 100;

/** A page of an answer, with the address of the next one. */
interface Page<Item> {
  items: Item[];
  nextPageUrl?: string | null;
}

export interface FeedElement {
  id: string;
  capabilities?: { comments?: { page?: Page<object> } };
  [member: string]: unknown;
}

interface FeedPage {
  elements: FeedElement[];
  nextPageUrl?: string | null;
}

/** Reads what colleagues have written about a record, with all comments. */
export class GetFeedInfo extends RequestBase<{ feedItems: FeedElement[] }> {
  trigger({ recordId = "" }: { recordId?: string }) {
    return this.answerWith(async () => {
      const limit = await wantedPosts();
      const size = limit > 0 ? `?pageSize=${Math.min(limit, LARGEST_PAGE)}` : "";
      const feedItems = await readPosts(`${CHATTER}/feeds/record/${recordId}/feed-elements${size}`, limit);
      await Promise.all(feedItems.map(completeComments));
      return { feedItems };
    });
  }
}

/** Writes a post about a record, or a comment on a post. */
export class SaveFeedInfo extends RequestBase {
  trigger({ recordId, type, feedItemId = "", text = "" }: Post) {
    const body = { messageSegments: [{ type: "Text", text }] };
    const question =
      type === "comment"
        ? { uri: commentsOf(feedItemId), data: { body } }
        : { uri: `${CHATTER}/feed-elements`, data: { body, feedElementType: "FeedItem", subjectId: recordId } };
    return this.answerWith(async () => {
      const written = await askServer<{ id?: string } | null>(question);
      if (!written?.id) throw new Error("The server does not say that it has the text");
      return written;
    });
  }
}

export interface Post {
  recordId?: string;
  /** "comment", or anything else for a post. */
  type?: string;
  /** The post that a comment answers. */
  feedItemId?: string;
  text?: string;
}

/** How many posts the office wants to show; 0 for as many as the server gives at once. */
async function wantedPosts(): Promise<number> {
  const query = sql`SELECT value FROM MobileDeviceSettings WHERE setting_id = 'Chatter Threads'`;
  try {
    const [setting] = await askDevice<{ value: string }[]>({ query });
    return Number(setting?.value) || 0;
  } catch {
    return 0;
  }
}

async function readPosts(firstPage: string, limit: number): Promise<FeedElement[]> {
  const posts: FeedElement[] = [];
  let uri: string | null | undefined = firstPage;
  do {
    const page: FeedPage = await read<FeedPage>(uri);
    posts.push(...(page.elements ?? []));
    uri = page.nextPageUrl;
  } while (uri && posts.length < limit);
  return posts;
}

/** Fetches the other comments of a post, which comes with the first ones only. */
async function completeComments({ id, capabilities }: FeedElement): Promise<void> {
  const page = capabilities?.comments?.page;
  if (!page?.nextPageUrl) return;
  const items: object[] = [];
  let uri: string | null | undefined = `${commentsOf(id)}?pageSize=${LARGEST_PAGE}`;
  while (uri) {
    const next: Page<object> = await read<Page<object>>(uri);
    items.push(...(next.items ?? []));
    uri = next.nextPageUrl;
  }
  page.items = items;
}

/** Reads a page. The server writes texts as markup, such as "Don&#39;t", but screens show plain texts. */
async function read<Answer>(uri: string): Promise<Answer> {
  const answer = JSON.stringify(await askServer<Answer>({ uri, method: "GET" }));
  return JSON.parse(answer, (_, value) => (typeof value === "string" ? unescapeMarkup(value) : value));
}

function commentsOf(postId: string): string {
  return `${CHATTER}/feed-elements/${postId}/capabilities/comments/items`;
}

const plugins = KLOR.Package("com.tarvonel.client.sync.syncserviceplugin");
plugins.Class("GetFeedInfo", GetFeedInfo);
plugins.Class("SaveFeedInfo", SaveFeedInfo);
