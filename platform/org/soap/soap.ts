/*
 * Turns SOAP calls into calls of plain functions and their results back into envelopes. Both
 * addresses share the steps in `answer`: check the request, its version and its namespace, find
 * the session in the body, then act. A `Refusal` during the later steps becomes a fault with
 * status 500, which is how clients of these services learn the reason.
 */
import type { FastifyInstance } from "fastify";
import type { Crm } from "#org/crm/crm";
import { Refusal } from "#org/refusal";
import { describeLayout } from "#org/soap/describe-layout";
import { callWebService } from "#org/soap/web-services";
import { textsOf, toXml } from "#org/soap/xml";
import { crmOf, type State } from "#org/state";
import { VERSIONS } from "#org/versions";

const ENVELOPE = "http://schemas.xmlsoap.org/soap/envelope/";

type Asked = { Params: Record<string, string>; Body?: string; Headers: { soapaction?: string } };

/** The services that still speak SOAP: layouts, and web services of the org's own. Each knows calls of its own namespace only. */
export function answerSoap(server: FastifyInstance, state: State): void {
  const answer = (
    path: string,
    namespace: string,
    act: (call: string, crm: Crm, service: string) => object | Promise<object>,
  ) => {
    server.post<Asked>(path, async (request, reply) => {
      const { body = "", headers, params } = request;
      const method = headers.soapaction?.replaceAll('"', "") ?? "";
      // Accepts printable ASCII, tabs and line breaks; a body with "ü" needs a charset in its
      // content type. This check and the next stand outside the `try`, so their refusals don't
      // become faults here.
      if (!/^[\t\n\r -~]*$/.test(body) && !/charset=/i.test(headers["content-type"] ?? "")) {
        throw new Refusal(400, "Without a charset a call can hold ASCII only");
      }
      // The name becomes part of an element in the answer, so it may hold word characters only.
      if (!/^\w+$/.test(method)) throw new Refusal(400, "SOAPAction has to name a method");
      reply.type("text/xml; charset=utf-8");
      try {
        const { version, class: name = "" } = params;
        if (version && !VERSIONS.includes(Number(version))) {
          throw new Refusal(500, "The address names an invalid version", "UNSUPPORTED_API_VERSION");
        }
        // A plain search for text: the method's element needs exactly this form, without a prefix
        // or further attributes.
        if (!body.includes(`<${method} xmlns="${namespace}${name}">`)) {
          throw new Refusal(500, `There is no ${method} in this namespace`);
        }
        // these services read the session from the call itself, not from the request's header
        const crm = crmOf(textsOf(body, "sessionId")[0] ?? "", state);
        return envelope({ [`${method}Response`]: await act(body, crm, `${name}.${method}`) });
      } catch (error) {
        // Other errors are not meant for the client and go on to the server's own handling.
        if (!(error instanceof Refusal)) throw error;
        const { code, message } = error;
        // "Billing is closed." is sent as it is, while an invalid version reads
        // "UNSUPPORTED_API_VERSION: The address names an invalid version".
        const faultstring = code === "APEX_ERROR" ? message : `${code}: ${message}`;
        return reply.code(500).send(envelope({ Fault: { faultcode: code, faultstring } }));
      }
    });
  };
  answer("/services/Soap/api/:version", "urn:demo.example:api", (call, crm) => ({ result: describeLayout(call, crm) }));
  answer("/services/Soap/class/:class", "urn:demo.example:class:", async (call, crm, service) => {
    await callWebService(service, call, crm, state);
    return {};
  });
}

function envelope(body: object): string {
  return `<e:Envelope xmlns:e="${ENVELOPE}"><e:Body>${toXml(body)}</e:Body></e:Envelope>`;
}
