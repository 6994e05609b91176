/** A program that may send its people to the login page. */
export interface Client {
  id: string;
  /** Where the login page may lead to. An address on loopback counts with every port, since programs take a free one. */
  callbacks: string[];
  /** Whether it can keep a token that outlives the page. */
  staysSignedIn: boolean;
}

const clients: Client[] = [
  { id: "field-service", callbacks: ["KLOR:///", "http://127.0.0.1/signed-in"], staysSignedIn: true },
];

/** The client, if it is registered together with this callback. */
export function findClient(id: string, callback: string): Client | undefined {
  return clients.find((client) => client.id === id && client.callbacks.includes(withoutLoopbackPort(callback)));
}

function withoutLoopbackPort(callback: string): string {
  return callback.replace(/^(http:\/\/127\.0\.0\.1):\d+(?=\/|$)/, "$1");
}
