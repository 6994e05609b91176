/**
 * The one framework script that a page has to include. It writes the framework's own script right behind itself, in the form
 * that the page chooses, so that the framework has run before the page's next script.
 *
 * It is a classic script, since only those can write into a page that is still being read: no imports, no exports.
 */
{
  const page = globalThis as { __KLOR_LOAD_VERSION__?: string; __KLOR_CLIENT_LIB_PATH__?: string };
  page.__KLOR_LOAD_VERSION__ ??= "debug";
  page.__KLOR_CLIENT_LIB_PATH__ ||= "com.tarvonel.client.lib";

  const forms: Record<string, string> = { min: "framework-min.js", micro: "__all__-min.js" };
  const file = forms[page.__KLOR_LOAD_VERSION__] ?? "framework.js";
  const { src } = document.currentScript as HTMLScriptElement;
  document.write(`<script type="module" src="${new URL(file, src)}"></script>`);

  const pictures = new URL("../resources/images", src);
  document.write(`<link rel="icon" href="${pictures}/tarvonel_icon.png">
    <link rel="apple-touch-icon" href="${pictures}/tarvonel_icon.png">
    <link rel="apple-touch-startup-image" href="${pictures}/tarvonel_logo_sm.png">`);

  // Browsers that translate a page wrap its texts in elements of their own. A row that is then reused for another record would
  // keep the old record's words. Some browsers obey the attribute, others the meta element.
  document.documentElement.translate = false;
  document.write('<meta name="google" content="notranslate">');
}
