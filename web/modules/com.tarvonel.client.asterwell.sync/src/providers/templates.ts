import { KLOR, packageName, withFallback } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { readTemplates } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/stored-configuration";
import type { ProductTemplate, TemplateNode } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { deleteFrom, insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import type { SyncRun } from "../sync-run.ts";
import { SyncProvider, sayingOf } from "./sync-provider.ts";

interface Icon {
  Id: string;
  DeveloperName: string;
  Type: string;
}

/** Downloads the machines' templates, which say what parts a machine should have, with pictures of these. */
export class IBTemplateSyncProvider extends SyncProvider {
  protected readonly messages = sayingOf("Template", "Success: ");

  #templates: ProductTemplate[] = [];

  protected async perform(): Promise<void> {
    const stored = this.sync.isInitial ? [] : await readTemplates();
    this.sync.templates = stored;
    if (this.sync.type === "purge") return; // a purge downloads nothing new
    const known = new Set(stored.map(({ sfdcId }) => sfdcId));
    const named = await this.referencesOf(packageName("Installed_Product__c"), "GearlensTemplate__c");
    const templateIds = named.map(wholeId).filter((id) => !known.has(id));
    this.#templates = await fetchTemplates(this.sync, templateIds);
    this.sync.templates = [...stored, ...this.#templates];
  }

  override cleanup(): Sql[] {
    return this.#templates.flatMap(storing);
  }
}

/**
 * Fetches templates with their pictures, in ever smaller parts if they are too much for the org's memory. If the org can't send
 * one of them, the next sync asks for it again. If it can't send any, the technician decides.
 */
export async function fetchTemplates(sync: SyncRun, templateIds: string[]): Promise<ProductTemplate[]> {
  if (templateIds.length === 0) return [];
  const templates: ProductTemplate[] = [];
  const take = (answer: unknown) => void (Array.isArray(answer) && templates.push(...answer));
  const failed: string[] = [];
  const fetch = async (part: readonly string[]) => {
    const { answer, refusal } = await sync.offer("getTemplates", { templateIds: part });
    take(answer);
    return refusal;
  };
  await sendInEverSmallerParts(templateIds, fetch, async (id) => failed.push(id));
  if (failed.length === templateIds.length) take(await sync.askService("getTemplates", { templateIds }));
  for (const { product } of templates.flatMap(({ template }) => nodesOf(template))) {
    if (product?.productId) product.productId = wholeId(product.productId);
  }
  await fetchIcons(sync, templates);
  return templates;
}

/** Stores a template in place of the device's version. */
export function storing(template: ProductTemplate): Sql[] {
  const row = { Type: "template", Key: template.sfdcId };
  return [deleteFrom("Configuration", row), insertInto("Configuration", { ...row, Value: JSON.stringify(template) })];
}

/** Products whose picture can't be fetched simply have none. */
async function fetchIcons({ http }: SyncRun, templates: ProductTemplate[]): Promise<void> {
  const products = templates.flatMap(({ template }) => nodesOf(template)).flatMap(({ product }) => product ?? []);
  const names = [...new Set(products.flatMap(({ productIcon }) => productIcon || []))];
  const queries = conditionsFor("DeveloperName", names).map((condition) =>
    http.findAllowed<Icon>(`SELECT Id, Name, DeveloperName, Type FROM Document WHERE ${condition}`),
  );
  const icons = (await Promise.all(queries)).flat();
  await Promise.all(
    icons.map(async ({ Id: recordId, DeveloperName, Type }) => {
      const file = `${DeveloperName}.${Type}`;
      for (const product of products) if (product.productIcon === DeveloperName) product.productIcon = file;
      const request = Facade.createRequest("DownloadRequest");
      await withFallback(request.execute({ sourceObject: "Document", recordId, file }), () => undefined);
    }),
  );
}

/** The node and everything below it. Each node comes before those below it. */
export function nodesOf(node?: TemplateNode): TemplateNode[] {
  return node ? [node, ...(node.children ?? []).flatMap(nodesOf)] : [];
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("IBTemplateSyncProvider", IBTemplateSyncProvider);
