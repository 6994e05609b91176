import { processId } from "#org/configuration/processes";
import type { Rows } from "#org/configuration/row";
import { readData } from "#org/data-files";

const mappings = readData<Record<string, string[]>>("configuration/mappings");

type Action = "Set" | "Increase" | "Decrease";
const updates =
  readData<{ process: string; field: string; action: Action; by: string }[]>("configuration/source-updates");

export function mappingRows(): Rows<"SFObjectMappingComponent"> {
  return Object.entries(mappings).flatMap(([object_mapping_id, rows]) =>
    rows.map((words) => {
      const [, target_field_name = "", operator, rest = ""] = /^(\S+) ([=<]) (.*)$/.exec(words)!;
      if (operator === "=") return { object_mapping_id, target_field_name, mapping_value: rest };
      const [source_field_name, preference_2, preference_3] = rest.split(" or ");
      return { object_mapping_id, target_field_name, source_field_name, preference_2, preference_3 };
    }),
  );
}

export function sourceUpdateRows(): Rows<"SFSourceUpdate"> {
  return updates.map(({ process, field, action, by }) => ({
    process: processId(process),
    target_process_node: `C_${process}`,
    configuration_type: "Source Update",
    source_field_name: field,
    display_value: by,
    action,
  }));
}
