import { packageName } from "#lib/utils";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { TemplateNode, TreeRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { findDownloads } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/document-images";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";

/** Finds the picture of a machine in the template of the machine that it is part of. */
export class ProductPictures {
  private constructor(
    private readonly folder: string,
    /** File names by the topmost machine, and then by product. */
    private readonly files: Map<string, Map<string, string>>,
  ) {}

  /** Only an explorer with data of its own has templates, and files to them. */
  static async of({ ibs, templates }: TreeRecords): Promise<ProductPictures | undefined> {
    if (Object.keys(templates).length === 0) return undefined;
    const files = ibs.flatMap((machine) => {
      const template = templates[wholeId(String(machine[packageName("GearlensTemplate__c")]))];
      return template ? [[machine.Id, new Map(filesIn(template.template))] as const] : [];
    });
    const folder = await findDownloads();
    return folder ? new ProductPictures(folder, new Map(files)) : undefined;
  }

  find(machine: StoredRecord): string | undefined {
    const top = machine[packageName("Top_Level__c")] || machine.Id;
    const file = this.files.get(String(top))?.get(String(machine[packageName("Product__c")]));
    return file && `${this.folder}/${encodeURIComponent(file)}`;
  }
}

/** Where a product is there more than once, the highest one comes last and counts. */
function filesIn(node?: TemplateNode): [productId: string, file: string][] {
  const { productId, productIcon } = node?.product ?? {};
  const below = (node?.children ?? []).flatMap(filesIn);
  return productId && productIcon ? [...below, [productId, productIcon]] : below;
}
