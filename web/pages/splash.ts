import { html, render } from "lit-html";

/** Covers the page until the technician signs in. The message, if there is one, says what to do. */
export function showSplash(message: string, onSignIn: () => void): void {
  const root = document.getElementById("client_display_root")!;
  root.style.height = "100%";
  const signIn = ({ currentTarget }: Event) => {
    (currentTarget as HTMLButtonElement).disabled = true; // until the next splash, or the login page
    onSignIn();
  };
  render(
    html`
      <link rel="stylesheet" href="mobile/android/resources/css/splash.css" />
      <main id="klor_splash" class="klor_splash">
        <div id="klor_splash_logo" class="klor_splash_logo"></div>
        <h1 class="klor_splash_text">Tarvonel</h1>
        <p class="klor_splash_message" role="alert">${message}</p>
        <div id="klor_button_panel" class="klor_button_panel">
          <button id="klor_splash_signin" class="klor_splash_signin" .disabled=${false} @click=${signIn}>Sign in</button>
        </div>
      </main>
    `,
    root,
  );
}
