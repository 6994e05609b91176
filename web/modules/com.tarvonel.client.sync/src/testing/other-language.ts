import { vi } from "vitest";
import { KLOR } from "#lib/utils";

const translations = {
  getDictionary: () => ({ T: (_tag: string, text: string) => text.replace(/the office/i, "das Amt") }),
};

/** Makes the application speak another language, until the returned mock is restored. */
export function speakAnotherLanguage() {
  const client = KLOR.getClient();
  const find = client.getServiceInstance.bind(client) as (id: string) => unknown;
  const findHere = (id: string) => (id === "com.tarvonel.client.translation" ? translations : find(id));
  return vi.spyOn(client, "getServiceInstance").mockImplementation(findHere as never);
}
