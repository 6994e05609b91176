/*
 * Opens documents for tests with the real engine and modules, while simulated operations stand for
 * the device. openDocument puts the requested document into a shared variable, and the answers
 * read it whenever the engine asks, so only one document can be in use at a time. A test sets the
 * signature in `device` beforehand and reads there afterwards what was submitted. The operations
 * are registered once, at the first opening, and serve the later documents too.
 */
import "#lib/framework";
import { type Manifest, Module, Service } from "#lib/core";
import { KLOR, packageFields } from "#lib/utils";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  CapturedSignature,
  FinishedDocument,
  TemplateField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { provideImages } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/document-images";
import "#modules/com.tarvonel.client.mvc/src/module";
import "#modules/com.tarvonel.client.runtime/src/module";
import mvc from "../../../com.tarvonel.client.mvc/manifest/module.json" with { type: "json" };
import runtime from "../../../com.tarvonel.client.runtime/manifest/module.json" with { type: "json" };
import manifest from "../../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl, type DocumentOptions } from "../engine.ts";
import "../module.ts";

type Row = Record<string, unknown>;

/** The records that a template knows by a name: one, or a list of them. */
interface Alias {
  /** Missing if the list's conditions can't be checked. */
  records?: Row | Row[];
  /** The descriptions of fields that aren't plain text. */
  fields?: Row[];
}

interface DocumentToOpen extends DocumentOptions {
  template: string;
  aliases?: Record<string, Alias>;
}

const OPERATIONS = "com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations";
const HOOKS = "com.tarvonel.client.dpxopdoc.platformspecifics";

let isLoaded = false;
/**
 * Must be set before the engine starts, because the answers below read it at each request.
 */
let shown: DocumentToOpen;
/** The only picture that the device has. */
export const PICTURE = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";

/** The submitted documents, the signature that a tap on a place gives, and how often a template was missing. */
export const device: { finished: FinishedDocument[]; signature: Partial<CapturedSignature>; missed: number } = {
  finished: [],
  signature: {},
  missed: 0,
};

/**
 * The key is the name of the operation's class, and the function turns a request into its answer.
 */
const answers: Record<string, (request: Row) => unknown> = {
  GetTemplate: () => shown.template && { Template: shown.template },
  GetUserInfo: () => ({ UserName: "Erik Lund", Locale: "de_DE", DateFormat: "DD.MM.YYYY", TimeFormat: "HH:mm" }),
  GetDisplayTags: () => ({}),
  GetDocumentMetadata: () => ({ AllObjectInfo: aliases().map(detailOf) }),
  // A single record is wrapped into a list. Aliases A with records { x: 1 } and B without records
  // give the data { Key: "A", Records: [{ x: 1 }] } and the uncheckable list "B". An empty list
  // still counts as data.
  GetDocumentData: () => ({
    DocumentData: aliases().flatMap(([Key, { records }]) =>
      records ? { Key, Records: [records].flat(), SpecialFields: [] } : [],
    ),
    UncheckableLists: aliases().flatMap(([alias, { records }]) => (records ? [] : alias)),
  }),
  // The object name is the alias itself, as detailOf hands it out.
  DescribeObject: ({ objectName }) => describe(shown.aliases![String(objectName)]!),
  // The test's signature is spread last, so it can also replace the name of the place.
  CaptureSignature: ({ uniqueName }) => ({ uniqueName, ...device.signature }),
  Finalize: (document) => void device.finished.push(document as unknown as FinishedDocument),
};

/** Opens a document as a screen does. Only the device is simulated. */
export async function openDocument(document_: DocumentToOpen): Promise<{ engine: DeliveryEngineImpl; root: Element }> {
  loadModules();
  shown = document_;
  // Only the submitted documents are reset. The signature and the count of missing templates carry
  // over to the next opening, so a test that depends on them has to set them itself.
  device.finished = [];
  const root = Object.assign(document.createElement("div"), { id: "test-root" });
  document.body.replaceChildren(root);
  const engine = new DeliveryEngineImpl();
  await new Promise<void>((handler) => engine.initAsync({ handler }));
  // Bound before the run, so that a template found missing while the document opens is counted
  // too.
  engine.getEventBus().bind("DPXOPDOCDELIVERY.MISSING_TEMPLATE", () => void device.missed++);
  await engine.run({ options: { KLOR_processId: "REPORT" }, container: { innerElement: root }, ...document_ });
  return { engine, root };
}

const aliases = () => Object.entries(shown.aliases ?? {});

/** Gives each alias an object of its own. */
function detailOf([alias, { records = [], fields = [] }]: [string, Alias]): object {
  const types = new Map(fields.map(({ name, dataType }) => [name, dataType]));
  // Collects the field names of all records, since a later record may have fields that the first
  // one lacks.
  const names = new Set([records].flat().flatMap((record) => Object.keys(record)));
  const read = [...names].map((FN): TemplateField => ({ OBJ: alias, FN, TYP: String(types.get(FN)) }));
  // Missing records default to an empty list, so an alias whose conditions can't be checked is
  // described as a detail object as well.
  const Type__c = Array.isArray(records) ? "Detail_Object" : "Header_Object";
  return packageFields({
    ...{ Alias__c: alias, Object_Name__c: alias, Type__c },
    Fields__c: JSON.stringify({ Metadata: read }),
  });
}

/**
 * Takes the plain names from the first record only and appends the descriptions. A field with both
 * appears twice: record { A: 1 } with a description of A gives first { name: "A" }, then the full
 * description.
 */
function describe({ records = [], fields = [] }: Alias): object {
  const names = [records]
    .flat()
    .slice(0, 1)
    .flatMap((record) => Object.keys(record));
  return { fields: [...names.map((name) => ({ name })), ...fields] };
}

function loadModules(): void {
  if (isLoaded) return;
  isLoaded = true;
  const client = KLOR.getClient();
  KLOR.OrgNamespace = "ZAVAZ";
  KLOR.getLoggingService().setTargetSettings({});
  client.addApplicationParameter("allow-signatures", true);
  const operations = KLOR.Package(OPERATIONS);
  for (const [name, answer] of Object.entries(answers)) {
    // Each class keeps its own answer from the loop, but finds the current document only when it
    // is performed.
    operations.Class(
      name,
      class extends Operation {
        protected override perform(request: never): never {
          return answer(request) as never;
        }
      },
    );
  }
  client.bind("DPXOPDOCDELIVERY.JSEE_CREATED", provideImages);
  operations.Class(
    "SubmitQuery",
    class {
      /**
       * Gives the same picture for every query, and calls back later rather than during the call.
       */
      _performInternal = (_: object, callback: (path: string) => void) => setTimeout(callback, 0, PICTURE);
    },
  );
  operations.Class(
    "PlatformSpecifics",
    class {
      getQualificationInfo = (_record: string, _process: string, callback: (answer: object) => void) =>
        callback({ isQualified: true });
      getSettingsInfo = () => ({});
    },
  );
  // The definitions of all modules are resolved before the first service, so a service may rely on
  // a definition from a module further down the list.
  const modules = ([runtime, mvc, manifest] as Manifest[]).map((each) => new Module(client, each));
  for (const module of modules) module.resolveDefinitions();
  for (const module of modules) module.resolveServices();
  client.registerService(new Service(modules[0]!, HOOKS, `${OPERATIONS}.PlatformSpecifics`));
}
