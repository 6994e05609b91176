// Signs a browser in at the login server that the page names in its "login-server" and "client-id".

declare global {
  /** The access token, or nothing while the browser is on its way to the login page. */
  var getSessionId: () => string | undefined;
}

globalThis.getSessionId = () => {
  const pairs = location.hash.slice(1).split("&");
  const token = pairs.find((pair) => pair.startsWith("access_token="));
  if (token) {
    // no token stays in the address, where others may see it
    history.replaceState(null, "", location.pathname + location.search);
    return decodeURIComponent(token.slice("access_token=".length));
  }
  const page = encodeURIComponent(location.href.replace(/#.*$/, "").replace(/\/$/, ""));
  const client = encodeURIComponent(setting("client-id"));
  location.assign(
    `${setting("login-server")}/services/oauth2/authorize?response_type=token&client_id=${client}&redirect_uri=${page}`,
  );
  return undefined;
};

function setting(name: string): string {
  return document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content ?? "";
}

export {};
