import { packageName } from "#lib/utils";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { TemplateNode, TreeRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { findDownloads } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/document-images";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";

/** Finds a machine's picture in the template of its topmost machine. */
export class ProductPictures {
  private constructor(
    private readonly folder: string,
    /** File names by topmost machine, and then by product. */
    private readonly files: Map<string, Map<string, string>>,
  ) {}

  /** Undefined without templates, which only a stand-alone explorer has, together with their pictures. */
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

/** If a product occurs more than once, the highest one in the template comes last, and so wins. */
function filesIn(node?: TemplateNode): [productId: string, file: string][] {
  const { productId, productIcon } = node?.product ?? {};
  const below = (node?.children ?? []).flatMap(filesIn);
  return productId && productIcon ? [...below, [productId, productIcon]] : below;
}
