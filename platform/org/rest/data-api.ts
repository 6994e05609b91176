/*
 * Registers the routes through which clients query, describe, read and change records. Those that
 * touch records first get a view of the CRM for the person who asks, and work only through it.
 * Queries and their later pages share one store of open answers. The contents of files are kept
 * apart from their records, under the record's Id, so uploading and downloading must agree on that
 * key.
 */
import type { FastifyInstance } from "fastify";
import type { Crm } from "#org/crm/crm";
import { findObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { isTemplateFile, templateInWords } from "#org/crm/templates";
import type { Path } from "#org/query/path";
import { runQuery } from "#org/query/query";
import { Refusal } from "#org/refusal";
import { describe } from "#org/rest/describe";
import { QueryAnswers } from "#org/rest/query-answers";
import { allFields } from "#org/rest/record-json";
import { crmFor, type State } from "#org/state";
import { VERSIONS } from "#org/versions";

/**
 * The body is raw text that the handlers parse themselves. Text that isn't JSON throws a
 * SyntaxError, which the server's error handler answers with 400.
 */
type Asked<Name extends string = never> = {
  Params: Record<Name | "version", string>;
  Querystring: { q?: string };
  Body?: string;
};

const API = "/services/data/:version";

/** The CRM's own REST service: queries, describes, single records and the contents of files. */
export function answerDataApi(server: FastifyInstance, state: State): void {
  // One store for all requests, since a later page is asked for in a request of its own.
  const answers = new QueryAnswers();

  server.get("/services/data/", () =>
    VERSIONS.map((version) => ({ version: `${version}.0`, url: `/services/data/v${version}.0` })),
  );

  for (const [name, withDeleted] of [
    ["query", false],
    ["queryAll", true],
  ] as const) {
    server.get<Asked>(`${API}/${name}`, (request) => {
      const crm = crmFor(request, state);
      const found = runQuery(crm, request.query.q ?? "", { withDeleted });
      // Checked before the first page is made, so that a refused query leaves no open answer
      // behind.
      refuseDoubles(found.fields);
      return answers.first(crm, found, request.params.version, state.switches.pageSize);
    });
  }
  server.get<Asked<"place">>(`${API}/query/:place`, (request) => {
    // The place is the end of the previous page's nextRecordsUrl: the answer's id, a hyphen and
    // the index of the next record, such as 2000.
    const { place, version } = request.params;
    return answers.next(crmFor(request, state), place, version, state.switches.pageSize);
  });

  server.get<Asked<"object">>(`${API}/sobjects/:object/describe`, (request) =>
    describe(crmFor(request, state), request.params.object, {
      isNewer: state.switches.newerConfiguration !== undefined,
    }),
  );

  server.get<Asked<"object" | "id">>(`${API}/sobjects/:object/:id`, (request) => {
    const { object, id, version } = request.params;
    return allFields(existing(crmFor(request, state), object, id), version);
  });

  server.get<Asked<"object" | "id">>(`${API}/sobjects/:object/:id/Body`, (request, reply) => {
    const crm = crmFor(request, state);
    const file = existing(crm, request.params.object, request.params.id);
    // A record without stored content, such as one created without a Body, gives an empty file and
    // no error.
    const content = state.contents.get(file.Id) ?? Buffer.alloc(0);
    reply.type("application/octet-stream");
    // Templates are translated for the person on the way out; other files leave just as they are
    // stored.
    return isTemplateFile(file) ? templateInWords(content, crm) : content;
  });

  // documents refer to their pictures by this address
  server.get<{ Querystring: { file?: string } }>("/servlet/servlet.FileDownload", ({ query }, reply) =>
    reply.redirect(`/services/data/v31.0/sobjects/Document/${encodeURIComponent(query.file ?? "")}/Body`),
  );

  server.post<Asked<"object">>(`${API}/sobjects/:object`, (request, reply) => {
    // Body is taken out so that the file's text doesn't become a field of the record.
    const { Body, ...fields } = JSON.parse(request.body || "{}");
    const crm = crmFor(request, state);
    const content = typeof Body === "string" ? Buffer.from(Body, "base64") : undefined;
    // Looked up with the person's own view and before inserting, so a refusal leaves no record
    // behind.
    if (fields.ParentId && !crm.find(fields.ParentId)) throw new Refusal(400, "The file's record is deleted");
    // The measured length stands last and so wins over a BodyLength that the client sent.
    const record = crm.insert(request.params.object, { ...fields, ...(content && { BodyLength: content.length }) });
    // Only after inserting, which gives the record its Id.
    if (content) state.contents.set(record.Id, content);
    return reply.code(201).send({ id: record.Id, success: true, errors: [] });
  });

  server.patch<Asked<"object" | "id">>(`${API}/sobjects/:object/:id`, (request, reply) => {
    const crm = crmFor(request, state);
    // Makes sure that the record is of the object named in the address, which the update isn't
    // told.
    const { Id } = existing(crm, request.params.object, request.params.id);
    crm.update(Id, JSON.parse(request.body || "{}"));
    return reply.code(204).send();
  });

  server.delete<Asked<"object" | "id">>(`${API}/sobjects/:object/:id`, (request, reply) => {
    const crm = crmFor(request, state);
    crm.remove(existing(crm, request.params.object, request.params.id).Id);
    return reply.code(204).send();
  });
}

/** Refuses a query that names a field twice, since an answer can hold each field only once. */
function refuseDoubles(fields: Path[]): void {
  // Names come from the resolved fields, not from the text: "Id, Name, name" becomes Id, Name,
  // Name. The third is first found at index 1, below its own 2, and so counts as a double.
  const names = fields.map(({ references, field }) => [...references, field].map(({ name }) => name).join("."));
  const double = names.find((name, at) => names.indexOf(name) < at);
  if (double) throw new Refusal(400, `The query selects ${double} twice`);
}

function existing(crm: Crm, objectName: string, id: string): CrmRecord {
  const record = crm.find(id);
  // An id begins with the prefix of its object, such as a0W. For an unknown object "-" stands in,
  // with which no id begins, so this case, a wrong object and a missing record are refused alike.
  if (!record?.Id.startsWith(findObject(objectName)?.keyPrefix ?? "-")) {
    throw new Refusal(404, "The record is deleted, or you may not see it");
  }
  return record;
}
