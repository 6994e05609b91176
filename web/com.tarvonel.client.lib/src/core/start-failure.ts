/** Tells people why the application doesn't start, and lets them try again. */
export function showStartFailure(reason: unknown): void {
  const notice = document.createElement("div");
  notice.className = "klor-notice klor-start-failure";
  // The alert role lets screen readers announce the notice as soon as it is on the page.
  notice.setAttribute("role", "alert");

  const text = document.createElement("p");
  // Set as text, so markup in a message is shown literally instead of being rendered.
  text.textContent = `The application could not start. ${sentence(reason instanceof Error ? reason.message : String(reason))} Check the connection and try again; if that doesn't help, tell your administrator.`;
  const retry = document.createElement("button");
  retry.textContent = "Try again";
  retry.onclick = () => location.reload();

  notice.append(text, retry);
  document.body.append(notice);
}

function sentence(message: string): string {
  // "Failed to fetch" gets a full stop, while "Really?" stays as it is.
  return /[.!?]$/.test(message) ? message : `${message}.`;
}
