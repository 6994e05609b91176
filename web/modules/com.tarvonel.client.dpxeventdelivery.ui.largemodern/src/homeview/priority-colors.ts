import { PRIORITIES } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/priorities";

const rules = Object.entries(PRIORITIES).map(
  ([priority, { usualColor }]) => `.dpxevent-calendar .event-bar:has(.dpxevent-colorbar-${priority}) {
    --priority: var(--priority-${priority}, ${usualColor});
  }`,
);

/** The style sheet that gives appointments the colours of their priorities. The home view sets those that the office has chosen. */
export const priorityColors = rules.join("\n");
