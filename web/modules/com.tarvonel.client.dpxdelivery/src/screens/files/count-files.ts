import { withFallback } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { DeliveryEngineImpl } from "../../engine.ts";
import { isImageOrVideo } from "./file-names.ts";

export interface FileCounts {
  documents: number;
  images: number;
}

/** Counts a record's documents and images. A new record has none yet, and a kind that can't be listed counts as 0. */
export async function countFiles(engine: DeliveryEngineImpl, recordId?: string): Promise<FileCounts> {
  if (!recordId) return { documents: 0, images: 0 };
  const [files = [], finished = []] = await Promise.all([
    withFallback(request(engine, "DPXDELIVERY.LIST_ATTACHMENTS", { recordId }), () => []),
    withFallback(request(engine, "DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS", { recordId }), () => []),
  ]);
  const images = files.filter(({ name }) => isImageOrVideo(name)).length;
  return { documents: finished.length + files.length - images, images };
}
