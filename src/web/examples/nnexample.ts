/** Runs a neural network on an image, and shows the result over it. */
import { reasonText } from "../../core/reasontext.js";
import { exampleData, findButton, findViewer, prepareExample } from "./frame.js";

type Image = InstanceType<typeof qivaraweb.QivWebImage>;

const { createModule, getEnvironment, loadObject, webutil } = qivaraweb;

/** Milliseconds for which the page shows the image before the network starts. */
const pause = 1000;

async function runNetwork(sample: string): Promise<void> {
  const folder = exampleData.model;
  console.log("Loading object=", folder);
  const input = (await loadObject(`${folder}/${sample}.nii.gz`, "image")) as Image;
  const viewer = findViewer();
  viewer?.setimage(input);
  await new Promise((resolve) => setTimeout(resolve, pause));

  const network = createModule("nnrecon")!;
  console.log("Looking for URL=", folder);
  const parameters = {
    padding: 8,
    batchsize: getEnvironment() === "desktop" ? 64 : 1,
    modelname: folder,
    forcebrowser: true,
  };
  // Drawing would only take time from the network.
  viewer?.disable_renderloop();
  try {
    await network.execute({ input }, parameters);
  } finally {
    viewer?.enable_renderloop();
    viewer?.renderloop();
  }
  const output = network.getOutputObject("output") as Image;
  if (viewer) viewer.setobjectmap(output);
  else await output.save("recon.nii.gz");
}

prepareExample();
console.log("=".repeat(58));
console.log("QIVWeb Environment = ", getEnvironment());
const samples = { "Run 2D": "sample1", "Run 3D": "sample3d" };
for (const [name, sample] of Object.entries(samples)) {
  findButton(name).addEventListener("click", () => {
    runNetwork(sample).catch((error) => {
      console.log("Failed to invoke module", error);
      webutil.createAlert(reasonText(error), true);
    });
  });
}
if (!import.meta.env.DEV) findButton("Run 3D").remove();
