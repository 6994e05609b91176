/*
 * One layer in the inheritance chain of the steps, above the object descriptions; its method can
 * be called only on a complete SyncEvent.
 */
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { StepObjectDescribes } from "./object-describes.ts";
import type { SyncEvent } from "./sync-event.ts";

/** The technician for whom the run works. */
export class StepUserInfo extends StepObjectDescribes {
  getUserInfo(this: SyncEvent): PromiseLike<UserInfo> {
    throw new Error("This layer of the steps is being written");
  }
}
