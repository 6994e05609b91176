/** A program that may send people to the login page. */
interface Client {
  id: string;
  /** Where the login page may lead to. Addresses on loopback match with any port, since programs take a free one. */
  callbacks: string[];
  /** What the login page hands over: a code, which only the program itself can turn into tokens, or a token for a page. */
  gets: "code" | "token";
}

const clients: Client[] = [
  // the container of laptops, tablets and phones
  { id: "field-service", callbacks: ["http://localhost/signed-in"], gets: "code" },
  // pages in an ordinary browser, with the id that they send
  {
    id: "Wq4ZrT8pLx2NcV6bHm1JdK9sFg3YeU7aQo5RiE0tXw_PyB8nMz4LcG2vSh6DkA9jF1uO3qT7rI5eW0mN8bZx4",
    callbacks: ["http://127.0.0.1", "http://127.0.0.1/index.html", "http://127.0.0.1/asterwell-index.html"],
    gets: "token",
  },
];

/** The client, if it is registered with this callback and this kind of answer. */
export function findClient(id: string, callback: string, wanted: string): Client | undefined {
  const place = withoutChanging(callback);
  return clients.find((client) => client.id === id && client.gets === wanted && client.callbacks.includes(place));
}

/** Removes port and query from addresses on loopback, since these differ each time. */
function withoutChanging(callback: string): string {
  const [, host, path = ""] = /^(http:\/\/(?:localhost|127\.0\.0\.1))(?::\d+)?(?=[/?]|$)([^?#]*)/.exec(callback) ?? [];
  return host ? host + path : callback;
}
