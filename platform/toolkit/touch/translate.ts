import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

interface Translations {
  getDictionary(name: string): { T(tag: string, text?: string): string | undefined };
}

/** A text in the technician's language; a page without translations shows the English one. */
export function translate(tag: string, text: string): string {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.translation") as Translations | undefined;
  return service?.getDictionary("IPAD").T(tag, text) ?? text;
}

/** Answers every text as it is, for pages whose application brings no translations. */
export class TranslationService extends BaseObject implements Translations {
  getDictionary(_name: string): { T(tag: string, text?: string): string | undefined } {
    return { T: (_tag, text) => text };
  }
}
