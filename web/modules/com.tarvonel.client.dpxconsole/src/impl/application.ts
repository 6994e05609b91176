import { AbstractApplication, type Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { AbstractSync } from "../api.ts";
import { readDeviceInformation } from "./device.ts";
import { StartScreen } from "./start-screen.ts";

/** The console. It opens once the synchronizer has seen to it that the device holds what the technician needs. */
export class Application extends AbstractApplication {
  #userInfo: UserInfo = {};
  #synchronizer?: AbstractSync;

  override run(): void {
    void readDeviceInformation().then(() => this.#runSync());
  }

  getSyncImpl(): AbstractSync | undefined {
    return this.#synchronizer;
  }

  /** A copy, which the caller may change. */
  getUserInfo(): UserInfo {
    return { ...this.#userInfo };
  }

  setUserInfo(user?: UserInfo): void {
    if (!user) return;
    this.#userInfo = { TimezoneOffset: DatetimeUtil.getLocalUTCOffsetString(), ...user };
    DatetimeUtil.setTimezoneOffset(this.#userInfo["TimezoneOffset"] as string);
    if (user["Timezone"]) DatetimeUtil.setTimezone(user["Timezone"] as string);
  }

  #runSync(): void {
    const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxconsole.synchronizer") ?? [];
    if (!definition) throw new Error("No module offers a synchronizer");
    this.#synchronizer = KLOR.create<AbstractSync>(definition.config.impl["class-name"], this);
    const screen = new StartScreen(this.#synchronizer);
    this.bind("SYNC_FINISHED_INITIALIZING", ({ data }: Event<{ lastSync: { user?: UserInfo } }>) => {
      this.setUserInfo(data?.lastSync.user);
      screen.close();
    });
    this.#synchronizer.run();
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.impl").Class("Application", Application);
