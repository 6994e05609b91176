import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Feed, FeedEntry, FeedItem, Person, RawComment, RawFeed, RawFeedItem } from "./feeds.ts";

/** Fills the gaps in the server's conversations, so that screens can show them without further checks. */
export class FeedInfoParser extends BaseObject {
  /** Returns nothing if there is no conversation. */
  static parse(feed?: RawFeed): Feed | undefined {
    if (!feed?.feedItems) return undefined;
    FeedInfoParser._validateStructure(feed);
    return { feedItems: feed.feedItems.map(itemOf) };
  }

  /** Adds a comment to its post, if the conversation has the post. */
  static addComment(feed?: RawFeed, comment?: RawComment): void {
    if (!feed?.feedItems || !comment?.feedElement) return;
    FeedInfoParser._validateStructure(feed);
    const postId = String(comment.feedElement.id);
    const post = feed.feedItems.find(({ id }) => String(id) === postId);
    if (post) commentsOf(post).push(comment);
  }

  /** Adds empty records and lists where the server has left them out. */
  static _validateStructure({ feedItems = [] }: RawFeed): void {
    for (const item of feedItems) {
      completeEntry(item);
      item.actor ??= {};
      for (const comment of commentsOf(item)) {
        completeEntry(comment);
        comment.user ??= {};
      }
    }
  }
}

function completeEntry(entry: RawFeedItem | RawComment): void {
  entry.body ??= {};
  entry.capabilities ??= {};
  entry.capabilities.edit ??= {};
}

/** Returns the list of comments itself, not a copy. Creates it if it is missing. */
function commentsOf(item: RawFeedItem): RawComment[] {
  item.capabilities ??= {};
  item.capabilities.comments ??= {};
  item.capabilities.comments.page ??= {};
  item.capabilities.comments.page.items ??= [];
  return item.capabilities.comments.page.items;
}

function itemOf(item: RawFeedItem): FeedItem {
  const { timestamps, ...entry } = entryOf(item, item.actor);
  return {
    ...entry,
    timestamps: { ...timestamps, modifiedDate: item.modifiedDate },
    comments: commentsOf(item).map((comment) => entryOf(comment, comment.user)),
  };
}

function entryOf(entry: RawFeedItem | RawComment, author?: Person): FeedEntry {
  const { id, body, createdDate, relativeCreatedDate, capabilities } = entry;
  return {
    id,
    message: { text: body?.text, segments: body?.messageSegments },
    user: { id: author?.id, displayName: author?.displayName },
    timestamps: {
      createdDate,
      relativeCreatedDate,
      editedDate: capabilities?.edit?.lastEditedDate,
      relativeLastEditedDate: capabilities?.edit?.relativeLastEditedDate,
    },
  };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.sfchatterfeedutils").Class("FeedInfoParser", FeedInfoParser);
