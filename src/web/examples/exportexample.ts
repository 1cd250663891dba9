/** Loads an image, gives it larger voxels, and shows or saves the result. */
import { reasonText } from "../../core/reasontext.js";
import { exampleData, findButton, findViewer, prepareExample } from "./frame.js";

const { QivWebImage, createModule, webutil } = qivaraweb;

async function runResample(image: InstanceType<typeof QivWebImage>): Promise<void> {
  const viewer = findViewer();
  viewer?.setimage(image);
  const resample = createModule("resampleImage")!;
  await resample.execute({ input: image }, { xsp: 4.0, ysp: 5.0, zsp: 17.0 });
  const output = resample.getOutputObject("output") as typeof image;
  console.log("OutImage = ", output.getDescription());
  if (viewer) viewer.setimage(output);
  else await output.save(output.getFilename());
}

prepareExample();
const image = new QivWebImage();
try {
  await image.load(exampleData.image);
  console.log("Image Loaded = ", image.getDescription());
  findViewer()?.setimage(image);
  findButton("Run Resample").addEventListener("click", () => {
    runResample(image).catch((error) => webutil.createAlert(reasonText(error), true));
  });
} catch (error) {
  webutil.createAlert(reasonText(error), true);
}
