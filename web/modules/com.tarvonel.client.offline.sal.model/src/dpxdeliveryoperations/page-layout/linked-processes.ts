/*
 * Reads the links that start from a process with one query, in the order of their rows, and hands
 * each to the section of the component it starts from.
 */
import { sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { readOrRetry } from "../query.ts";
import type { SectionsByComponent } from "./sections.ts";

type Link = Pick<Row<"SFLinkedProcess">, "source_detail"> & Row<"SFProcess">;

/** Adds the processes that can be opened from this process's lines. They are numbered across all sections. */
export async function addLinkedProcesses(processId: string, sections: SectionsByComponent): Promise<void> {
  const query = sql`SELECT source_detail, process_name, process_unique_id FROM SFLinkedProcess
    JOIN SFProcess ON process_id = target_header WHERE source_header = ${processId} ORDER BY SFLinkedProcess.rowid`;
  let sequence = 1;
  for (const link of await readOrRetry<Link>({ query })) {
    const section = sections.get(link.source_detail);
    // A link without a section on this page uses up no number: if the second of three is skipped,
    // the others get 1 and 2.
    if (!section) continue;
    section.linkedProcesses ??= [];
    section.linkedProcesses.push({
      title: link.process_name,
      processId: link.process_unique_id,
      sequence: sequence++,
    });
  }
}
