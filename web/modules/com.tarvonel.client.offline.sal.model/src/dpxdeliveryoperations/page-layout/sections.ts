import type { LayoutField, LayoutRecord, LineSectionDescription, PageDescription } from "../page-layout.ts";
import type { ProcessComponent } from "../process-components.ts";

/**
 * The line section of each component of a process, by the component's id, which other configuration refers to. The
 * header's component has no section.
 */
export type SectionsByComponent = ReadonlyMap<string, LineSectionDescription | undefined>;

export function sectionsByComponent({ details }: PageDescription, components: ProcessComponent[]): SectionsByComponent {
  return new Map(
    components.map(({ processComponentId, layout_id }) => [
      processComponentId,
      details.find(({ dtlLayoutId }) => dtlLayoutId === layout_id),
    ]),
  );
}

/** Returns the layout's descriptions of all fields in the sections. */
export function fieldsIn(sections: readonly { fields: LayoutField[] }[]): LayoutRecord[] {
  return sections.flatMap(({ fields }) => fields).map(({ fieldDetail }) => fieldDetail);
}
