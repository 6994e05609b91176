/*
 * Answers a request for a page layout in one of three ways. A target id leads to the layout stored
 * in that checklist's own data, a checklist request without a process gets the page that lists
 * checklists, and the rest goes to the operation of the same name. The order of the checks counts,
 * as a target id wins over the other two.
 */
import { KLOR, packageName } from "#lib/utils";
import { type Answer, type Ask, Command, responderOf, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { addMissingLists } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout/missing-lists";
import { checklistListLayout } from "./checklist-list-layout.ts";

type Request = "DPXDELIVERY.GET_PAGELAYOUT";

/** A stored checklist opens with the layout it was answered in, even if the office has changed the configuration since. */
export class GetPageLayout extends Command<Request> {
  override async executeAsync(request: Ask<Request>, responder?: Waiting<Answer<Request>>): Promise<void> {
    const { processId } = request;
    const additionalInfo = request.additionalInfo ?? {};
    if (additionalInfo.targetId) {
      responderOf(responder).result(await this.#storedLayout(request, additionalInfo.targetId));
    } else if (!processId && additionalInfo.dpwActionType === "CHECKLIST") {
      // Built anew for each request, so a page may change its copy.
      responderOf(responder).result(checklistListLayout());
    } else {
      this._executeOperationAsync(request, responder, { operationId: "DPXDELIVERY.GET_PAGELAYOUT" });
    }
  }

  async #storedLayout({ recordId, processId }: Ask<Request>, targetId: string): Promise<PageLayoutDocument> {
    const question = { recordId, targetId, processId, qualify: false, refreshData: false };
    const data = await this.operate("DPXDELIVERY.GET_PAGEDATA", question);
    const layout = KLOR.toObject<PageLayoutDocument | null>(data.getValueFromPath(packageName("ChecklistMetaJSON__c")));
    // Text that yields no object with a page ends here. An error that the data itself carries
    // takes precedence over the general message.
    if (!layout?.page) throw data.getError() ?? new Error("Unable to parse Checklist page layout.");
    addMissingLists(layout.page); // a checklist written by another program may lack some lists
    return layout;
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.commands").Class("GetPageLayout", GetPageLayout);
