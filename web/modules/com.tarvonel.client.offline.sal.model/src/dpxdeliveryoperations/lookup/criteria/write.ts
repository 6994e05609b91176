import type { Comparison, Criteria, Membership } from "./criteria.ts";

/** How a query language expresses the parts of criteria. */
export interface Language {
  compare(leaf: Comparison | Membership): Promise<string>;
  not(condition: string): string;
  unreadable(text: string): string;
}

export async function write(criteria: Criteria, language: Language): Promise<string> {
  switch (criteria.kind) {
    case "comparison":
    case "membership":
      return language.compare(criteria);
    case "unreadable":
      return language.unreadable(criteria.text);
    case "NOT":
      return language.not(await write(criteria.part, language));
    default: {
      const parts = await Promise.all(criteria.parts.map((part) => write(part, language)));
      return `(${parts.join(` ${criteria.kind} `)})`;
    }
  }
}
