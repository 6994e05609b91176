/** What a command has brought, as text or as objects that never were one. */
export interface ReplyContent {
  Result?: string;
  /** Of an HTTP request. */
  Answer?: object;
  /** Of a SELECT. */
  Records?: object[];
}

type Callback = ((reply: object) => void) & { takesObjects?: true };

/** Calls the global function that a command names. The application's own takes objects; others read text. */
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
