import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { getUserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { objectOf, type StoredRecord } from "../records.ts";
import { searchStatement } from "../search/machine-search.ts";
import { readTree } from "../tree/hidden-fields.ts";

type Name = "ASTERWELL.SEACH_INSTALLBASE";

/** Finds machines by the office's settings and the technician's text. */
export class SearchInstallBase extends Operation<Name> {
  protected override async perform(question: Ask<Name>): Promise<Answer<Name>> {
    const { fields } = await shareDescribe(objectOf("IB"));
    return readTree<StoredRecord>(searchStatement(question, { fields, userId: getUserInfo().UserId }));
  }

  protected override recover(): Answer<Name> {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("SearchInstallBase", SearchInstallBase);
