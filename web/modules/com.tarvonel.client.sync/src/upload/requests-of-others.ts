import type { SyncStep } from "../sync-step.ts";
import { uploadsOf } from "./parts-of-upload.ts";
import type { UploadEntry, UploadPart } from "./run-state.ts";
import type { Responder } from "./upload-step.ts";

/** What steps of other modules store for a part of the upload, to go up with the technician's work. */
export interface RequestsOfOthers {
  request?: StoredRequest;
  requestCollection?: StoredRequest[];
  /** Handles the answer. */
  syncEvent?: Responder;
}

export interface StoredRequest {
  data: { valueMap: UploadEntry[] };
}

const KEYS = {
  PUT_DELETE: ["PUT_DELETE"],
  PUT_INSERT: ["PUT_INSERT"],
  PUT_UPDATE: ["PUT_UPDATE", "CLIENT_OVERRIDES"],
} as const;

/** Nothing that others have stored may keep the technician's work here, so what can't be read is left out. */
export function readRequestsOfOthers(
  step: SyncStep,
  part: UploadPart,
): { valueMap: UploadEntry[]; responders: Responder[] } {
  const stored = KEYS[part].flatMap((key) => step._getState(`ONE_CALL_SYNC.${key}`) ?? []);
  const requests = stored.flatMap(({ request, requestCollection }) => [request ?? [], requestCollection ?? []].flat());
  const valueMap = requests.flatMap((request) => {
    try {
      return request.data.valueMap.filter((entry) => uploadsOf(part, [entry]).length > 0);
    } catch (error) {
      step.__onError(`A request for ${part} can't be read: ${error}`);
      return [];
    }
  });
  const responders = stored.flatMap(({ syncEvent }) =>
    typeof syncEvent?.responseHandler === "function" ? syncEvent : [],
  );
  return { valueMap, responders: [...new Set(responders)] };
}

/** Lets a step of another module handle the answer, and waits until everything that it has counted is done. */
export async function letOtherHandle(step: Responder, content: unknown): Promise<void> {
  step._cleanUp();
  step.complete = () => undefined; // the end of the step has been reported long ago
  await step.responseHandler(content, []);
  await new Promise<void>((done) => {
    step.complete = () => {
      if (step.__serviceRequestCount === 0) done();
    };
    step.complete();
  });
}
