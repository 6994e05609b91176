/// <reference types="vite/client" />
import { load } from "js-yaml";
import { fullId } from "#org/ids";
import people from "../data/records/people.yaml?raw";

export interface User {
  Id: string;
  Name: string;
  Username: string;
  LanguageLocaleKey: string;
}

/**
 * Ids pass through `fullId` once, while the module loads, so importers never see them as the file
 * has them.
 */
export const users = (load(people) as { User: User[] }).User.map((user) => ({ ...user, Id: fullId(user.Id) }));
