/*
 * Turns an engine's process and record into an initialized page model, or into a refusal that says
 * why there is none. Outside checklists the platform is first asked whether the record qualifies,
 * and the layout is only requested after that. The answers to the requests then decide which model
 * class is built and whether the page can be edited. The layout object is changed in place for a
 * read-only page, so this has to happen before the model is created from it.
 */
import { News } from "#lib/api";
import { KLOR } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { Qualification } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { translatePage } from "#toolkit/core/texts";
import { DPXChecklistPageMetaModel } from "./checklists/checklist-page-meta-model.ts";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import { DPXPageMetaModel } from "./page-meta-model.ts";
import { platform } from "./platform.ts";
import { Settings } from "./settings.ts";
import type { Wait } from "./wait.ts";

/** Process types whose record only one page may edit at a time. */
const EDITING = ["STANDALONE EDIT", "SOURCE TO TARGET CHILD", "CHECKLIST"];

export interface Loaded {
  /** Missing if the technician may not open it. */
  page?: DPXPageMetaModel;
  /** Why the page may not be opened, as markup. */
  refusal?: string;
  /** Loaded only with the engine's first page. */
  settings?: Settings;
}

/** Builds the page that the engine's process and record call for. Its records are read later. */
export async function loadPage(engine: DeliveryEngineImpl, wait: Wait): Promise<Loaded> {
  const { recordId, processId, additionalInfo } = engine;
  if (additionalInfo.dpwActionType !== "CHECKLIST") {
    const { isDPXProcess, isQualified, errorMessage = "" } = await wait(qualify(engine));
    // Only an explicit false refuses; an answer that leaves both flags out lets the page load. The
    // refusal can be an empty string, so a missing `page` is the surer sign.
    if (isDPXProcess === false || isQualified === false) return { refusal: errorMessage };
  }

  const progress = KLOR.getClient().getProgressMonitor();
  progress.start({ params: { stepTitle: "Loading DPX Delivery Engine..." } });
  progress.finishStep({ stepTitle: "Retrieving user information..." });
  progress.finishStep({ stepTitle: "Retrieving pagelayout and settings..." });
  const isFirst = engine.getNavigationStack().length === 0;
  const [userInfo, layout, isOpenElsewhere, settings] = await wait(
    Promise.all([
      request(engine, "DPXDELIVERY.GET_USERINFO", {}),
      request(engine, "DPXDELIVERY.GET_PAGELAYOUT", { recordId, processId, additionalInfo }),
      request(engine, "DPXDELIVERY.GET_RECORD_ALREADY_OPEN", { recordId, additionalInfo }),
      isFirst ? request(engine, "DPXDELIVERY.RETRIEVE_SETTINGS", { moduleId: "DPX002" }) : undefined,
    ]),
  );
  // A failed layout request can also resolve with an `error` property, which is turned into an
  // exception before anything reads the layout.
  if ("error" in layout) throw layout.error;

  progress.start({ params: { stepTitle: "Processing pagelayout and settings..." } });
  KLOR.getClient().triggerEvent(new News("GLOBAL.HANDLE_USER_INFO", engine, userInfo));
  // The model's constructor and its header's `initialize` read the process type and
  // `specialProcessType`, so a later change would leave fields editable.
  if (isOpenElsewhere) showOnly(layout, engine);
  const isChecklist = layout.response.dpxProcessType.startsWith("CHECKLIST");
  const page = (isChecklist ? DPXChecklistPageMetaModel : DPXPageMetaModel).create(layout, userInfo, engine);
  await wait(page.initialize());
  progress.start({ params: { stepTitle: "Starting to layout..." } });
  return { page, settings: settings && new Settings(settings) };
}

/**
 * Turns the platform's callback into a promise. A missing process id rejects it before the
 * platform is asked.
 */
async function qualify({ recordId, record, processId }: DeliveryEngineImpl): Promise<Qualification> {
  if (!processId) throw new Error("Process Id is missing!");
  return new Promise((answer) => platform().getQualificationInfo(recordId ?? null, record ?? null, processId, answer));
}

/** Makes the page read-only, since two pages editing the same record would undo each other's work. */
function showOnly(layout: PageLayoutDocument, engine: DeliveryEngineImpl): void {
  const type = layout.response.dpxProcessType;
  const mayEdit = KLOR.getClient().getApplicationParameter("klor-dpx-delivery-disable-test-record-open");
  if (mayEdit || !EDITING.includes(type)) return;
  // A checklist keeps its process type, because `loadPage` still picks the model class by it.
  // "STANDALONE EDIT", for example, becomes "VIEW RECORD" instead.
  if (type === "CHECKLIST") engine.additionalInfo.specialProcessType = "VIEW";
  else layout.response.dpxProcessType = "VIEW RECORD";
  const text = translatePage("TAG111", "This record is open elsewhere and shown read-only.");
  engine.showMessage({ type: "INFO", text, buttons: ["OK"] });
}
