import type { LayoutField, LayoutRecord, LineSectionDescription, PageDescription } from "../page-layout.ts";
import type { ProcessComponent } from "../process-components.ts";

/**
 * The line section of each component of a process: configuration names the component. The header's component has none.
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

/** What the layout says of the fields of sections. */
export function fieldsIn(sections: readonly { fields: LayoutField[] }[]): LayoutRecord[] {
  return sections.flatMap(({ fields }) => fields).map(({ fieldDetail }) => fieldDetail);
}
