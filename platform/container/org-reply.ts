import { type HttpRequest, type Network, textOf } from "#container/network";

export interface OrgReply {
  status: number;
  headers: { Header: string; Value: string }[];
  body: string;
  /** Whether the org has redirected the request. On its way to another host, a request loses its token. */
  isRedirected: boolean;
}

export function replyTo(network: Network, request: HttpRequest): Promise<OrgReply> {
  return network.request(request, async (response, chunks) => ({ ...headOf(response), body: await textOf(chunks) }));
}

export function headOf({ status, headers, redirected }: Response): Omit<OrgReply, "body"> {
  return {
    status,
    headers: [...headers].map(([Header, Value]) => ({ Header, Value })),
    isRedirected: redirected,
  };
}
