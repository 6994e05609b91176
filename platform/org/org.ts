import type { AddressInfo } from "node:net";
import fastify from "fastify";
import { takeContent } from "#org/content";
import type { OwnCode } from "#org/crm/own-code";
import { clock } from "#org/crm/times";
import { answerFeeds } from "#org/feeds/feeds";
import { answerMaps } from "#org/maps/maps";
import { persistIn } from "#org/persistence";
import { refuseInWords } from "#org/refusal";
import { answerDataApi } from "#org/rest/data-api";
import { answerService } from "#org/service/service";
import { letPagesAsk } from "#org/sign-in/page-access";
import { answerSignIn } from "#org/sign-in/sign-in";
import { answerSoap } from "#org/soap/soap";
import type { WebServiceCall, WebServices } from "#org/soap/web-services";
import { createState } from "#org/state";
import { answerConsole } from "#org/switches/console";
import { type Happening, happenings } from "#org/switches/happenings";
import { letThingsGoWrong } from "#org/switches/mishaps";
import type { Switches } from "#org/switches/switches";
import { takeUsageReports, type UsageReport } from "#org/usage/usage-reports";
import { refuseOtherVersions } from "#org/versions";

export interface Options {
  /** The port on loopback; 0 takes a free one. */
  port?: number;
  /** The number of records, as a multiple of the usual one. */
  scale?: number;
  /** Where the org stores changes. Without a folder it forgets them when it stops. */
  dataFolder?: string;
}

export interface Org {
  /** Where technicians sign in, and where all requests go. */
  address: string;
  switches: Switches;
  /** Code that an office has written for its org; it runs whenever a record is saved. */
  ownCode: OwnCode[];
  /** Code that the office's pages call. */
  webServices: WebServices;
  /** All calls of the org's own web services. */
  webServiceCalls: readonly WebServiceCall[];
  /** Reports from laptops about their syncs. `switches.usageLogging` decides which syncs they report. */
  usageReports: readonly UsageReport[];
  /** Does something that others do in the org. */
  happen(what: Happening): void;
  stop(): Promise<void>;
}

/** Addresses hold whole queries. Few servers read longer ones. */
const LONGEST_HEAD = 16 * 1024;
/** Uploads bring whole files. */
const LONGEST_BODY = 64 * 1024 * 1024;

/** Starts a CRM org of our own, with everything that a technician's day needs. */
export async function startOrg({ port = 0, scale = 1, dataFolder }: Options = {}): Promise<Org> {
  const server = fastify({
    http: { maxHeaderSize: LONGEST_HEAD },
    routerOptions: { maxParamLength: LONGEST_HEAD, ignoreTrailingSlash: true },
    bodyLimit: LONGEST_BODY,
    forceCloseConnections: true,
  });
  takeContent(server);
  server.addHook("onRequest", async (_request, reply) => {
    reply.header("Date", new Date(clock()).toUTCString()); // devices use the org's time
  });
  const state = createState(scale);
  if (dataFolder) persistIn(dataFolder, server, state);

  refuseInWords(server);
  refuseOtherVersions(server);
  letPagesAsk(server, state.signedInPages);
  letThingsGoWrong(server, state.switches);
  answerSignIn(server, state);
  answerDataApi(server, state);
  answerService(server, state);
  answerSoap(server, state);
  answerFeeds(server, state);
  answerMaps(server);
  takeUsageReports(server, state);
  answerConsole(server, state);

  await server.listen({ host: "127.0.0.1", port });
  state.address = `http://127.0.0.1:${(server.server.address() as AddressInfo).port}`;
  return {
    address: state.address,
    switches: state.switches,
    ownCode: state.records.ownCode,
    webServices: state.webServices,
    webServiceCalls: state.webServiceCalls,
    usageReports: state.usageReports,
    happen: (what) => void happenings[what](state),
    stop: () => server.close(),
  };
}
