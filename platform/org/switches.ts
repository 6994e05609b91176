/** What can go wrong with an org, or be different, while it runs. Tests and people throw them. */
export interface Switches {
  /** Records that a page of a long answer holds at most. */
  pageSize: number;
}

export function allOff(): Switches {
  return { pageSize: 2000 };
}
