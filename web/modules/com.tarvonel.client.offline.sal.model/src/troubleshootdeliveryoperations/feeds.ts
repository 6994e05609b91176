/** Reads and writes conversations about a record. Without a connection, the last one that was read is shown. */
import { KLOR, type Outcome, succeeds } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { FeedInfoParser } from "../sfchatterfeedutils/feed-info-parser.ts";
import type { Feed, RawFeed } from "../sfchatterfeedutils/feeds.ts";
import { findConnection, getSyncManager } from "../utils/colleagues.ts";
import { execQuery, runAsOne } from "../utils/query.ts";
import { deleteFrom, insertInto, selectFrom } from "../utils/statements.ts";
import type { FeedReply } from "./requests.ts";
import { answerOf } from "./server.ts";

type Reading = "TROUBLESHOOTDELIVERY.GET_FEED_INFO";
type Writing = "TROUBLESHOOTDELIVERY.SAVE_FEED_INFO";

export class GetFeedInfo extends Operation<Reading> {
  protected override async perform(request: Ask<Reading>): Promise<FeedReply> {
    const { recordId } = request;
    if (!(await findConnection())) return lastFeed(recordId);
    const answer = await answerOf(getSyncManager()!.getFeedInfo({ data: request }));
    if (!answer.isSuccess) return withLastFeed(answer, recordId);
    const feedJSON = JSON.stringify(answer.data);
    const data = parse(feedJSON);
    if (!data) return { isSuccess: false };
    // a conversation that can't be stored can still be shown
    const isStored = await storeFeed(recordId, feedJSON);
    return isStored ? { isSuccess: true, data } : { isSuccess: false, data };
  }

  protected override recover(error: unknown): FeedReply {
    return { isSuccess: false, error };
  }
}

/** Sends what the technician has written. Without a connection, nothing is queued: they are told so, and keep their text. */
export class SaveFeedInfo extends Operation<Writing> {
  protected override async perform(post: Ask<Writing>): Promise<Answer<Writing>> {
    if (!(await findConnection())) return { isSuccess: false };
    return answerOf(getSyncManager()!.saveFeedInfo({ data: post }));
  }

  protected override recover(error: unknown): Answer<Writing> {
    return { isSuccess: false, error };
  }
}

function storeFeed(Id: string, feedJSON: string): Outcome<boolean> {
  const table = "SFChatterFeedInfo";
  return succeeds(runAsOne([deleteFrom(table, { Id }), insertInto(table, { Id, feedJSON })]));
}

async function lastFeed(Id: string): Promise<FeedReply> {
  try {
    const [row] = await execQuery<{ feedJSON: string }>({ query: selectFrom("SFChatterFeedInfo", { Id }) });
    const data = parse(row?.feedJSON);
    return data ? { isSuccess: true, data } : { isSuccess: false };
  } catch {
    return { isSuccess: false };
  }
}

/** Adds the last conversation that was read to a failure, so that the technician still sees it. */
async function withLastFeed(failure: FeedReply & { isSuccess: false }, recordId: string): Promise<FeedReply> {
  const last = await lastFeed(recordId);
  return "data" in last ? { ...failure, data: last.data } : failure;
}

function parse(feedJSON = ""): Feed | undefined {
  return feedJSON ? FeedInfoParser.parse(JSON.parse(feedJSON) as RawFeed) : undefined;
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.troubleshootdelivery.operations");
operations.Class("GetFeedInfo", GetFeedInfo);
operations.Class("SaveFeedInfo", SaveFeedInfo);
