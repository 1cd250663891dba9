/*
 * Loads the WebAssembly library into real pages and checks that it starts, works and fails as it
 * should. A script first leaves a pack in a global variable; the wrapper module is then imported
 * inside the page and its initialize unpacks and starts what it finds there, unless a pack is
 * handed to it. The tests differ in how the pack arrives and when the start is requested. Each
 * opens a new page, since a started or failed library stays so for the life of its page.
 */
import { describe, expect, it } from "vitest";
import { moduleUrl, openPage, pageUrl, startBrowser } from "./browser.js";

const browser = await startBrowser();

describe("the processing library in a page", () => {
  // The functions given to evaluate run in the browser and cannot see the variables of this file,
  // so these addresses are passed in as an argument.
  const modules = {
    wrapper: moduleUrl("src/wasm/dovozavadi_wrapper.ts"),
    samples: moduleUrl("test/entrysamples.ts"),
    genericio: moduleUrl("src/core/qiv_genericio.ts"),
  };

  // The plugin is reported as 1 or 0, which tells that the pack that was asked for is the one that
  // runs.
  it.each([
    { pack: "dovozavadi_wasm", plugin: 1 },
    { pack: "dovozavadi_nongpl_wasm", plugin: 0 },
  ])("starts from the pack $pack", async ({ pack, plugin }) => {
    const page = await openPage(browser);
    await page.addScriptTag({ url: pageUrl(`wasm/${pack}.js`) });
    const result = await page.evaluate(async (urls) => {
      const { dovozavadi_wrapper: wrapper } = await import(urls.wrapper);
      const library = await wrapper.initialize();
      return { date: library.qivdate, plugin: wrapper.uses_gpl() };
    }, modules);
    expect(result).toEqual({
      date: expect.stringMatching(/^\d{4}\/\d\d\/\d\d, \d\d:\d\d:\d\d$/),
      plugin,
    });
  });

  it("does the work of every entry", async () => {
    const page = await openPage(browser);
    await page.addScriptTag({ url: pageUrl("wasm/dovozavadi_wasm.js") });
    const { faults, messages } = await page.evaluate(async (urls) => {
      const { dovozavadi_wrapper: wrapper } = await import(urls.wrapper);
      const library = await wrapper.initialize();
      const { entryNames, findAccepted, findFault } = await import(urls.samples);
      // A page has no files: the log stays in its memory.
      const others = entryNames.filter((name: string) => name !== "redirect_stdout");
      // Both checks return text, so an entry without a fault gives an empty string and is filtered
      // out below. The others stay in the list and appear in the failure.
      const faults = others.map((name: string) => findFault(name) + findAccepted(name));
      // Left out above and called here by itself, before an entry that prints, so that there are
      // messages to find.
      wrapper.redirect_stdout("page.log");
      wrapper.test_PTZConversions(true);
      return { faults: faults.filter(Boolean), messages: library.messages };
    }, modules);
    expect(faults).toEqual([]);
    expect(messages).not.toEqual([]);
  });

  it("starts after the page's load event, whoever takes the load handler in the meantime", async () => {
    const page = await browser.newPage();
    await page.route("**/early", (route) =>
      route.fulfill({
        contentType: "text/html",
        body: `<!doctype html><script src="wasm/dovozavadi_wasm.js"></script>
          <script type="module">
            import { dovozavadi_wrapper } from "${modules.wrapper}";
            window.steps = [document.readyState];
            window.started = dovozavadi_wrapper.initialize().then(() => steps.push("started"));
            window.onload = () => steps.push("loaded");
          </script>`,
      }),
    );
    await page.goto(pageUrl("early"));
    const steps = await page.evaluate(async () => {
      const { started, steps } = window as unknown as { started: Promise<void>; steps: string[] };
      await started;
      return steps;
    });
    expect(steps).toEqual(["interactive", "loaded", "started"]);
  });

  it("starts from the bytes that a background worker has unpacked", async () => {
    const page = await openPage(browser);
    await page.addScriptTag({ url: pageUrl("wasm/dovozavadi_wasm.js") });
    const result = await page.evaluate(async (urls) => {
      const { fromzbase64 } = await import(urls.genericio);
      const pack = globalThis.qivarawasmpack!;
      // The binary is unpacked here as a worker would do it, so initialize gets bytes in place of
      // text.
      const handedOver = { ...pack, binary: fromzbase64(pack.binary) };
      // Removed before the wrapper is imported, so the start can use nothing but the pack that is
      // handed over.
      globalThis.qivarawasmpack = undefined;
      const { dovozavadi_wrapper: wrapper } = await import(urls.wrapper);
      await wrapper.initialize(handedOver);
      return wrapper.test_wasm();
    }, modules);
    expect(result).toBe(1701);
  });

  it("stays failed when there was nothing to start", async () => {
    const page = await openPage(browser);
    const messages = await page.evaluate(async (urls) => {
      const { dovozavadi_wrapper: wrapper } = await import(urls.wrapper);
      // This pack has no binary. The second call passes no pack and still gets the same error,
      // because the wrapper keeps its first start and does not try again.
      const start = wrapper.initialize({ date: "", filename: "", initialize() {} });
      // Turns a rejection into its message, since the errors themselves would make evaluate fail.
      const message = (promise: Promise<unknown>) => promise.catch((error) => error.message);
      return [await message(start), await message(wrapper.initialize()), wrapper.get_module()];
    }, modules);
    expect(messages).toEqual(["No binary in obj", "No binary in obj", 0]);
  });
});
