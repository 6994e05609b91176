/*
 * Answers a page's calls for settings, sign-in state, position, messages, file choice and HTTP.
 * The sign-in's tokens are taken when the actions are made, handed out by `getAuthorizationState`
 * and emptied by `hideMenu`. HTTP calls run through `network.request`, with `requestOf` shaping
 * the request and `answer` the reply, so a refusal by the server is still an answer. Token
 * requests and revocations take their own ways through `signIn`, because their outcome matters
 * beyond the page that asked.
 */
import { Cancelled } from "#container/device";
import { explain, writeChunks } from "#container/files";
import { encodedTextOf } from "#container/network";
import { mapLink, phoneLink, textMessageLink } from "#container/opener";
import type { HttpCall } from "#container/page/bridge-types";
import { type Actions, type Exchange, Failure, type PhoneContext } from "#container/phone/services";

export function generalPlugin(context: PhoneContext): Actions<"KLORGeneralPlugin"> {
  const { page, device, network, signIn, settings } = context;
  const { files } = context.workspace;
  let { tokens } = signIn; // those of a later sign-in are for the next page

  const send = (call: HttpCall, method: string, body: string, until?: AbortSignal): Promise<Exchange> =>
    network.request({ ...requestOf(call), method, body, until }, async (response, chunks) =>
      answer(response, await encodedTextOf(chunks)),
    );

  return {
    getEnv: () =>
      JSON.stringify({
        version: settings["AppVersion"],
        envTag: settings["EnvTag"],
        envDefault: settings["EnvDefault"],
      }),
    getLoginUrl: () => signIn.loginUrl,
    // The tokens are spread before `login_url` and the members after it, so they can't replace
    // those. Once `tokens` is empty, the answer has no `access_token` at all.
    getAuthorizationState: () =>
      JSON.stringify({
        STATE: "",
        ...tokens,
        login_url: signIn.loginUrl,
        client_key: signIn.clientId,
        login_page: "/sign-in",
        database: "klor",
        timeout: signIn.timeout,
        package: "com.tarvonel.mobile.android.default",
      }),
    showMenu: () => undefined,
    // a page hides the login page's menu once it has dealt with the sign-in. If it is reloaded before that, it needs the same
    // tokens again
    hideMenu: () => {
      // Compares the objects themselves: if a later sign-in has put another one there, it stays
      // for the next page.
      if (signIn.tokens === tokens) signIn.tokens = {};
      tokens = {};
    },
    signOut: () => signIn.forget(),

    getGeolocation: async () => {
      const position = await device.locate(page);
      if (typeof position === "string") throw new Failure(position === "off" ? "Failure" : "No position");
      return `${position.latitude} ${position.longitude} ${position.accuracy}`;
    },
    sendSMS: ({ phone, message }) => device.openLink(textMessageLink(phone, message)),
    sendEmail: ({ address, subject, message, attachmentFiles }) =>
      device.writeMail(files, address, subject, message, attachmentFiles),
    shareFiles: ({ files: shared }) => device.writeMail(files, "", "", "", shared),
    openPhone: ({ phone }) => device.openLink(phoneLink(phone)),
    // Members of the call win over those in `location`. An empty `location` is read as an empty
    // object, since parsing "" would throw.
    openMap: ({ location, ...position }) => device.openLink(mapLink({ ...JSON.parse(location || "{}"), ...position })),

    fileChooser: async ({ mimeType, destPath }) => {
      try {
        const folder = await files.entry(destPath);
        return JSON.stringify({ FileName: await device.chooseFile(page, files, folder.path, mimeType) });
      } catch (error) {
        // The page can tell a technician who cancelled (0) from a real failure (1).
        const errorCode = error instanceof Cancelled ? 0 : 1;
        throw new Failure(JSON.stringify({ error: true, errorCode, errorMessage: explain(error) }));
      }
    },

    executeHttp: async (call) => {
      // A function, because `renewals` may already hold the answer to the same question and then
      // sends nothing.
      const ask = () => send(call, call.type || "GET", call.postData);
      const login = `${signIn.loginUrl}/services/oauth2`;
      // No abort signal goes with this request: it has to finish without the page, so that the
      // next page can get the new tokens.
      if (call.targetURL === `${login}/token`) return signIn.renewals.ask(call.postData, page.life, ask);
      // Gives false for another address and null for a body without a token; both are then sent
      // like an ordinary request.
      const ended = call.targetURL === `${login}/revoke` && new URLSearchParams(call.postData).get("token");
      if (!ended) return ask();
      // the page forgets the token now, whether the org hears of it or not
      await signIn.revocations.revoke(ended, call.timeout);
      return { status: 200, text: new Uint8Array(), responseHeaders: {}, isRedirected: false };
    },
    executeUpload: async (call) => {
      const Body = (await files.read(call.sourcePath)).toString("base64");
      // The added header stands last, and `requestOf` keeps the last of several headers with the
      // same spelling.
      const headers = [...call.headers, { Header: "Content-Type", Value: "application/json" }];
      const record = JSON.stringify({ ParentId: call.parentId, Name: call.fileName, Body });
      // stop if the page goes: the next one would send the file again
      return send({ ...call, headers }, "POST", record, page.life);
    },
    executeDownload: (call) =>
      network.request({ ...requestOf(call), method: "GET" }, async (response, chunks) => {
        // A refused download places no file, and the page gets the server's text instead.
        if (!response.ok) return answer(response, await encodedTextOf(chunks));
        await files.place(call.fileName, (draft) => writeChunks(draft, chunks));
        return answer(response, new Uint8Array());
      }),

    preventAutoLock: async () => void (await page.ask("keepAwake", true)),
    donotPreventAutoLock: async () => void (await page.ask("keepAwake", false)),
  };
}

function requestOf({ targetURL, headers, timeout }: HttpCall) {
  return { url: targetURL, headers: Object.fromEntries(headers.map(({ Header, Value }) => [Header, Value])), timeout };
}

function answer({ status, headers, redirected: isRedirected }: Response, text: Uint8Array): Exchange {
  return { status, text, responseHeaders: Object.fromEntries(headers), isRedirected };
}
