/** A conversation about a record, as screens show it. All nested records and lists exist, but values may be missing. */
export interface Feed {
  feedItems: FeedItem[];
}

export interface FeedItem extends FeedEntry {
  comments: FeedEntry[];
}

/** A post or a comment. */
export interface FeedEntry {
  id?: string;
  message: { text?: string; segments?: MessageSegment[] };
  user: Person;
  timestamps: Timestamps;
}

/** A piece of a text: "Text", "Link", "Hashtag" or a newer type that the server has added. */
export interface MessageSegment {
  type: string;
  text?: string;
  url?: string;
}

export interface Person {
  id?: string;
  displayName?: string;
}

/** In the server's own format and time. */
export interface Timestamps {
  createdDate?: string;
  /** Missing for comments. */
  modifiedDate?: string;
  relativeCreatedDate?: string;
  editedDate?: string | null;
  relativeLastEditedDate?: string | null;
}

/** A conversation as the server sends it and the device stores it. Any part may be missing. */
export interface RawFeed {
  feedItems?: RawFeedItem[];
}

export interface RawFeedItem extends RawEntry {
  actor?: Person;
  modifiedDate?: string;
  capabilities?: RawEntry["capabilities"] & { comments?: { page?: { items?: RawComment[] } } };
}

export interface RawComment extends RawEntry {
  user?: Person;
  /** The post that a comment belongs to. */
  feedElement?: { id?: string };
}

interface RawEntry {
  id?: string;
  body?: { text?: string; messageSegments?: MessageSegment[] };
  createdDate?: string;
  relativeCreatedDate?: string;
  capabilities?: { edit?: { lastEditedDate?: string | null; relativeLastEditedDate?: string | null } };
}
