/** Lets the user keep a copy of the program in the browser, update it, and work from it. */
import { html, type TemplateResult } from "lit-html";
import { platform } from "#platform";
import { createMenuItem } from "../../coreweb/toolkit/menus.js";
import { showDialog, type DialogButton } from "../../coreweb/toolkit/modals.js";
import type { BuildRecord } from "../../wasm/qivdate.js";
import { getCachedVersion, getCacheState, getOfflineMode } from "../offline/storedstate.js";
import { eventOf, recordFile, type WorkerCommand } from "../offline/workertexts.js";
import { isInstalled } from "./applicationlinks.js";
import { inform } from "./inform.js";

/** Builds whose times differ by no more than this count as the same, in milliseconds. */
const sameBuild = 1000;
/** Milliseconds after the start in which the page asks the user nothing. */
const quietTime = 2000;

interface InstallOffer extends Event {
  prompt(): Promise<unknown>;
  userChoice: Promise<{ outcome: "accepted" | "dismissed" }>;
}

/** Whether browsers allow a service worker for this page. */
function canHaveWorker(): boolean {
  if (import.meta.env.DEV || platform.environment === "desktop" || !navigator.serviceWorker)
    return false;
  if (isSecureContext) return true;
  console.log("---- not creating service worker ... not https");
  return false;
}

const when = ({ date, time }: BuildRecord) => `${date} (${time})`;

export class OfflineControls {
  readonly hasWorker = canHaveWorker();
  /** The registered service worker. Its `active` worker changes when a new version takes over. */
  private registration: ServiceWorkerRegistration | null = null;
  private latestVersion: BuildRecord | null = null;
  private hasOfferedUpdate = false;
  private offlineItem: HTMLElement | null = null;
  private installItem: HTMLElement | null = null;
  private installOffer: InstallOffer | null = null;
  private isInstalling = false;
  private debug = false;

  /** `buttons` switch to online and to offline mode, in this order. */
  constructor(
    private readonly helpMenu: HTMLElement,
    private readonly buttons: HTMLButtonElement[],
  ) {}

  async start(): Promise<void> {
    if (!this.hasWorker) return;
    Object.assign(globalThis, { qivwebdebug: (on: boolean) => this.setDebug(on) });
    this.buttons.forEach((button, i) =>
      button.addEventListener("click", () => this.setOfflineMode(i === 1)),
    );
    window.addEventListener("beforeinstallprompt", (event) => this.offerInstallation(event));
    this.setOfflineMode(await getOfflineMode(), false);
    createMenuItem(this.helpMenu);
    this.offlineItem = createMenuItem(this.helpMenu, "Enable Offline Mode", () =>
      this.changeCopy(),
    );
    this.setEnableDisableMenu((await getCacheState()) === "empty");
    try {
      await this.register();
    } catch (error) {
      console.log("---- No worker for offline use", error);
    }
  }

  private async register(): Promise<void> {
    const { serviceWorker } = navigator;
    serviceWorker.addEventListener("message", ({ data }) => this.receive(String(data)));
    serviceWorker.startMessages();
    // Registering again would wait for the server, which may not answer. Browsers look for a newer
    // worker anyway.
    this.registration =
      (await serviceWorker.getRegistration("./")) ??
      (await serviceWorker.register("./qivweb-sw.js", { scope: "./" }));
    console.log(".... qivweb -- service worker registered", this.registration.scope);
    await serviceWorker.ready;
    setTimeout(() => void this.checkForLatestVersion(), quietTime);
  }

  private setDebug(on: boolean): void {
    this.debug = on;
    this.send(on ? "debugon" : "debugoff");
  }

  private send(name: WorkerCommand["name"]): void {
    const command: WorkerCommand = { name, data: "userInput" };
    const worker = this.registration?.active;
    if (worker) return worker.postMessage(JSON.stringify(command));
    const way = html`<a href="./index.html">reload this page and try again.</a>`;
    inform(html`You got the application mid-update. Please ${way}`, true);
  }

  // Builds

  private async getLatestVersion(): Promise<BuildRecord | null> {
    try {
      const answer = await fetch(`./${recordFile}?time=${Date.now()}`);
      if (!answer.ok) throw new Error(String(answer.status));
      return (await answer.json()) as BuildRecord;
    } catch (error) {
      console.log("---- The present build is not known", error);
      return null;
    }
  }

  /** Whether the server has a newer build than the copy. */
  async doesNewVersionExist(): Promise<boolean> {
    if ((await getCacheState()) !== "full") return false;
    this.latestVersion = await this.getLatestVersion();
    const { absolutetime } = await getCachedVersion();
    return (this.latestVersion?.absolutetime ?? 0) - absolutetime > sameBuild;
  }

  /**
   * Offers an update, unless the user has had that offer before and may be loading the new version
   * already.
   */
  private async checkForLatestVersion(): Promise<void> {
    if ((await this.doesNewVersionExist()) && !this.hasOfferedUpdate) await this.offerUpdate();
  }

  async offerUpdate(): Promise<void> {
    this.hasOfferedUpdate = true;
    const cached = await getCachedVersion();
    const text = html`
      <ul>
        <li>The version you have cached is: ${when(cached)}</li>
        <li>The latest version is: ${when(this.latestVersion!)}</li>
      </ul>
      <p class="mb-0">
        If you would like to update this (recommended), press <em>Update</em> below.
      </p>
    `;
    this.ask("The cached version (for offline use) is out of date", text, [
      { name: "Update", type: "danger", callback: () => this.send("updateCache") },
      { name: "Disable Offline Mode", type: "warning", callback: () => this.send("clearCache") },
    ]);
  }

  private offerCopy(): void {
    const text = html`If you would like to download all files in the browser cache to enable offline
      mode (recommended), press <em>Store</em> below.`;
    this.ask("Enable Offline Use", text, [
      { name: "Store", type: "success", callback: () => this.send("updateCache") },
    ]);
  }

  private ask(title: string, message: TemplateResult, buttons: DialogButton[]): void {
    showDialog({ title, message, buttons: [...buttons, { name: "Close" }] });
  }

  private async changeCopy(): Promise<void> {
    this.send((await getCacheState()) === "full" ? "clearCache" : "updateCache");
  }

  // What the page shows

  private setEnableDisableMenu(enable = true): void {
    const link = this.offlineItem?.querySelector("a, button") ?? this.offlineItem;
    if (link) link.textContent = enable ? "Enable Offline Mode" : "Disable Offline Mode";
    for (const button of this.buttons) button.hidden = enable;
  }

  private setOfflineMode(isOffline: boolean, tellWorker = true): void {
    this.buttons.forEach((button, i) => {
      const isChosen = (i === 1) === isOffline;
      button.classList.toggle("btn-danger", isChosen);
      button.classList.toggle("btn-secondary", !isChosen);
      button.ariaPressed = String(isChosen);
    });
    if (tellWorker) this.send(isOffline ? "goOffline" : "goOnline");
  }

  private async tellIncomplete(text: string): Promise<void> {
    const hasCopy = (await getCacheState()) === "full";
    const rest = hasCopy
      ? "The copy that you have stays."
      : "There is no copy for offline use yet.";
    inform(`${text}. ${rest}`, true);
  }

  private receive(text: string): void {
    if (this.debug) console.log(".... Received", text);
    switch (eventOf(text)) {
      case "stored":
        return inform(text);
      case "complete":
        return this.welcomeCopy();
      case "incomplete":
        this.isInstalling = false;
        return void this.tellIncomplete(text);
      case "cleaned":
        this.isInstalling = false;
        this.setEnableDisableMenu(true);
        this.setOfflineMode(false, false);
        return inform(
          "All offline capabilities have been removed. The application will still happily run if you have a network connection.",
        );
      case "online":
        return this.setOfflineMode(false, false);
      case "nothingStored":
        this.setOfflineMode(false, false);
        return this.offerCopy();
      case "offline":
        return this.setOfflineMode(true, false);
      case "cutOff":
        this.setOfflineMode(true, false);
        return inform("Operating in offline mode. There is no network connection.");
      case undefined:
        return;
    }
  }

  private welcomeCopy(): void {
    this.setEnableDisableMenu(false);
    if (this.isInstalling || isInstalled()) {
      this.setOfflineMode(true);
      this.isInstalling = false;
      return inform("The application has been installed and running in offline mode.");
    }
    inform(
      "The application cache has been updated. The application can now run in offline mode if there is need.",
    );
  }

  // Installation by the browser

  private offerInstallation(event: Event): void {
    event.preventDefault();
    this.installOffer = event as InstallOffer;
    this.installItem ??= createMenuItem(
      this.helpMenu,
      'Install as Desktop-"like" Application',
      () => this.install(),
    );
  }

  private async install(): Promise<void> {
    const offer = this.installOffer;
    if (!offer) return;
    await offer.prompt();
    if ((await offer.userChoice).outcome !== "accepted") return;
    this.isInstalling = true;
    this.send("updateCache");
    this.installItem?.remove();
    [this.installItem, this.installOffer] = [null, null];
  }
}
