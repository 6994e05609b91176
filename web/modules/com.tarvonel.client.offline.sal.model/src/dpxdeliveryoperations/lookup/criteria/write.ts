import type { Comparison, Criteria, Membership } from "./criteria.ts";

/** How a query language expresses the parts of criteria: the database's as `Sql`, the server's as plain text. */
export interface Language<Text> {
  compare(leaf: Comparison | Membership): Promise<Text>;
  not(condition: Text): Text;
  joined(conditions: Text[], between: " AND " | " OR "): Text;
  unreadable(text: string): Text;
}

export async function write<Text>(criteria: Criteria, language: Language<Text>): Promise<Text> {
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
      return language.joined(parts, ` ${criteria.kind} `);
    }
  }
}
