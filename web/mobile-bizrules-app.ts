// Offers business rules to a host that has no screens. The host starts the framework with `appConfig`, configType "local".
import type { Configuration } from "#lib/core";
import type { RulesRequest, Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";

const MODULES = ["com.tarvonel.client.app", "com.tarvonel.client.runtime", "com.tarvonel.client.dpxbizrules"];

const appConfig: Configuration & { version: string; "platform-config": object } = {
  title: "Mobile business rules application",
  version: "1.0.0",
  modules: MODULES.map((id) => ({ id, version: "1.0.0", codebase: "modules" })),
  "app-config": {
    "application-id": "application",
    "enable-cache": true,
    "enable-log": true,
    "org-name-space": "ZAVAZ",
  },
  "platform-config": {},
};

/** Checks a record against rules, and returns those that fail. */
function klorExecuteBusinessRules(request: RulesRequest): Verdicts {
  return KLOR.create("com.tarvonel.client.dpxbizrules.impl.BusinessRuleValidator").evaluateBusinessRules(request);
}

Object.assign(globalThis, { appConfig, klorExecuteBusinessRules });
