/*
 * Searches the device for machines and answers with their rows. The object's described fields and
 * the user's id go into building the statement, and `readTree` runs it. Whatever goes wrong, the
 * technician sees a message and the page gets an empty list, so it needs no case of its own for
 * failures.
 */
import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { missingIn } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/local-search";
import { getUserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translateWords } from "#toolkit/core/texts";
import { explorer } from "../explorer.ts";
import { objectOf, type StoredRecord } from "../records.ts";
import type { InstalledBaseQuestion } from "../requests.ts";
import type { SearchContext } from "../search/machine-field.ts";
import { searchStatement } from "../search/machine-search.ts";
import { readTree } from "../tree/hidden-fields.ts";

type Name = "ASTERWELL.SEACH_INSTALLBASE";

/** Finds machines by the office's settings and the technician's text. */
export class SearchInstallBase extends Operation<Name> {
  protected override async perform(question: Ask<Name>): Promise<Answer<Name>> {
    const { fields } = await shareDescribe(objectOf("IB"));
    const statement = statementFor(question, { fields, userId: getUserInfo().UserId });
    // Without a statement the message has already been shown, so an empty list is enough.
    return statement ? readTree<StoredRecord>(statement) : [];
  }

  protected override recover(reason: unknown): Answer<Name> {
    // If the reason names something that the device lacks, the message blames the office's
    // settings and says what it is. Any other failure gets a general sentence.
    const missing = missingIn(reason);
    const why = missing ? officeMistake("search", missing) : translateWords("The device could not be searched.");
    explorer().showQuickMessage("error", why);
    return [];
  }
}

/** The office's criteria may be joined in a way that nobody can read. */
function statementFor(question: InstalledBaseQuestion, context: SearchContext): Sql | undefined {
  // Caught here, where the question is at hand, so that the message can quote the office's
  // expression. `recover` gets only the reason.
  try {
    return searchStatement(question, context);
  } catch (error) {
    explorer().showQuickMessage("error", officeMistake("search", question.advancedExpression ?? "", error));
    return undefined;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("SearchInstallBase", SearchInstallBase);
