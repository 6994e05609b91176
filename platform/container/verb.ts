/**
 * The verb with which a request goes to the org. The data API takes queries, and what has no data, only as GET; other services
 * take data by POST, even to read. Whatever changes records goes out as it is.
 */
export function verbOf(path: string, method: string, body = ""): string {
  if (!path.startsWith("/services/data/")) return method === "GET" && body ? "POST" : method;
  const isRead = method === "POST" && (body === "" || /\/query(All)?$/.test(path));
  return isRead ? "GET" : method;
}
