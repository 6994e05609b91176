/** Who is signed in, and where. Kept in memory only; the explorer's page reads it from its parent window. */
export interface Credentials {
  instance_url: string;
  /** The access token. */
  session_id: string;
  client_id: string;
  login_url: string;
  /** The technician's identity address. */
  user_info_url: string;
  refresh_token: string;
}

const NOBODY: Credentials = {
  instance_url: "",
  session_id: "",
  client_id: "",
  login_url: "",
  user_info_url: "",
  refresh_token: "",
};

let current = NOBODY;

export function credentials(): Credentials {
  return { ...current };
}

export function setCredentials(given: Partial<Credentials>): void {
  const known = Object.keys(NOBODY) as (keyof Credentials)[];
  current = Object.fromEntries(known.map((name) => [name, given[name] || ""])) as unknown as Credentials;
}
