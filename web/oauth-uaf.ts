// Signs the user of a browser in, at the login server that the page names in its "login-server" and "client-id".

declare global {
  /** The access token; undefined while the browser is on its way to the login page. */
  var getSessionId: () => string | undefined;
}

globalThis.getSessionId = () => {
  const answer = location.hash.slice(1);
  // remove the token from the address, where others might see it
  if (answer) history.replaceState(null, "", location.pathname + location.search);
  const token = valueNamed("access_token", answer);
  if (token) return token;
  if (valueNamed("error", answer)) offerSignIn();
  else openLoginPage();
  return undefined;
};

function openLoginPage(): void {
  const page = encodeURIComponent(location.href.replace(/#.*$/, "").replace(/\/$/, ""));
  const client = encodeURIComponent(setting("client-id"));
  location.assign(
    `${setting("login-server")}/services/oauth2/authorize?response_type=token&client_id=${client}&redirect_uri=${page}`,
  );
}

/** Offers to sign in again after the login server has refused. Going back there automatically could lead to an endless loop. */
function offerSignIn(): void {
  const notice = document.createElement("div");
  notice.setAttribute("role", "alert");
  notice.className = "klor-notice";
  const text = document.createElement("p");
  text.textContent = "You are not signed in: the login server has refused it. Please try again.";
  const again = document.createElement("button");
  again.textContent = "Sign in";
  again.onclick = openLoginPage;
  notice.append(text, again);
  document.body.append(notice);
}

function valueNamed(name: string, answer: string): string | undefined {
  const pair = answer.split("&").find((each) => each.startsWith(`${name}=`));
  return pair && decodeURIComponent(pair.slice(name.length + 1));
}

function setting(name: string): string {
  return document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content ?? "";
}

export {};
