/** The outcome of a command: as text, or as objects that needn't be parsed. */
export interface ReplyContent {
  Result?: string;
  /** The answer to an HTTP request. */
  Answer?: object;
  /** The records of a SELECT. */
  Records?: object[];
}

type Callback = ((reply: object) => void) & { takesObjects?: true };

/** Calls the global function that a command names. The application's own function takes objects; others expect text. */
export function reply(name: string, content: ReplyContent & Record<string, unknown>): void {
  const callback = (globalThis as unknown as Record<string, Callback | undefined>)[name];
  callback?.(callback.takesObjects ? content : asText(content));
}

export function asText<Content extends ReplyContent>({
  Answer,
  Records,
  ...content
}: Content): Omit<Content, "Answer" | "Records"> {
  const objects = Answer ?? Records;
  return objects ? { ...content, Result: JSON.stringify(objects) } : content;
}
