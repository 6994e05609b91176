import { html, nothing, render } from "lit-html";

/**
 * Covers the page until the application runs. The message says what is going on, or what the technician can do; in that case
 * there is also a button.
 */
export function showSplash(message: string, button?: { label: string; onClick: () => void }): void {
  render(
    html`
      <main id="klor_splash" class="klor_splash">
        <div id="klor_splash_logo" class="klor_splash_logo"></div>
        <h1 class="klor_splash_text">Tarvonel</h1>
        <p class="klor_splash_message" role="alert">${message}</p>
        <div id="klor_button_panel" class="klor_button_panel">
          ${
            button
              ? html`<button id="klor_splash_signin" class="klor_splash_signin" @click=${button.onClick}>
                  ${button.label}
                </button>`
              : nothing
          }
        </div>
      </main>
    `,
    root(),
  );
}

export function hideSplash(): void {
  render(nothing, root());
}

function root(): HTMLElement {
  return document.getElementById("client_display_root")!;
}
