import { access } from "node:fs/promises"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import type { Worker } from "tesseract.js"
import { shippedFile } from "../../shippedFile.ts"

let modelFolder = fileURLToPath(shippedFile("../tessdata"))

/** Where the language model lies in this installation. */
export function setOcrModelFolder(folder: string): void {
  modelFolder = folder
}

/**
 * Reads the text in pictures, in a thread of its own that starts with the first one. It takes some 250 MB, so there is
 * one for all pictures of a tool call, and whoever made it ends it.
 */
export class PictureReader implements AsyncDisposable {
  #worker: Promise<Worker> | undefined

  async read(picture: Uint8Array): Promise<string> {
    this.#worker ??= start()
    const worker = await this.#worker
    const { data } = await worker.recognize(Buffer.from(picture)).catch(() => {
      throw new Error("The picture could not be read.")
    })
    return data.text.trim()
  }

  async [Symbol.asyncDispose](): Promise<void> {
    const worker = await this.#worker?.catch(() => undefined)
    await worker?.terminate()
  }
}

async function start(): Promise<Worker> {
  // The library would leave its thread behind when it finds no model.
  await access(join(modelFolder, "eng.traineddata.gz")).catch(() => {
    throw new Error("Scans cannot be read: the language model is missing from this installation.")
  })
  const { createWorker, OEM } = await import("tesseract.js")
  return new Promise((resolve, reject) => {
    createWorker("eng", OEM.LSTM_ONLY, {
      langPath: modelFolder,
      gzip: true,
      cacheMethod: "none",
      // Without it an unreadable picture would end the whole host.
      errorHandler: (error: unknown) => reject(new Error(`The text could not be read: ${error}`)),
    }).then(resolve, reject)
  })
}
