import { createHmac } from "node:crypto"
import { setTimeout as wait } from "node:timers/promises"
import { listOf, recordOf, textOf } from "../../common/json.ts"
import { type LocalServerHello, type ModelKey, provenText } from "../../common/records/localServer.ts"
import { list, optionalRecord, text } from "../fields.ts"
import { type Call, Reply, type Route, Stream } from "../http.ts"
import { invalid } from "../refusals.ts"
import { ScriptedModel, type ScriptTurn } from "../scriptedModel.ts"

/** What the applications of this computer tell the server itself, not an account on it. */
export const routes: readonly Route[] = [
  ["GET", "/local/hello", hello, "open"],
  ["POST", "/local/stay", stay, "computer"],
  ["POST", "/local/quit", quit, "computer"],
  ["POST", "/local/script", replaceScript, "computer"],
  ["GET", "/local/model-requests", ({ services }) => services.models.script?.requests ?? [], "computer"],
]

function hello({ services, query }: Call): LocalServerHello {
  const proof = createHmac("sha256", services.key)
    .update(provenText(Number(new URL(services.base).port), query.get("nonce") ?? ""))
    .digest("base64url")
  return { version: services.version, proof }
}

function stay({ services, body, signal }: Call): Reply {
  const keys = listOf(body.modelKeys).map(recordOf).map(readModelKey)
  const forgetKeys = services.models.addKeys(keys, textOf(body.unreadableKey))
  const leave = services.applications?.enter()
  signal.addEventListener("abort", () => {
    leave?.()
    forgetKeys()
  })
  return new Reply(200, new Stream(blanks(signal)))
}

function readModelKey(sent: Call["body"]): ModelKey {
  const headers = optionalRecord(sent, "headers") ?? {}
  if (!Object.values(headers).every((value) => typeof value === "string")) invalid("modelKeys", "dict_type")
  return { ...sent, base: text(sent, "base", { min: 1 }), headers: headers as Record<string, string> }
}

/** Keeps the connection from looking dead. */
async function* blanks(signal: AbortSignal): AsyncGenerator<string> {
  for (;;) {
    await wait(60_000, undefined, { signal })
    yield " "
  }
}

function quit({ services, signal }: Call): void {
  signal.addEventListener("abort", () => services.stop())
}

function replaceScript({ services, body }: Call): void {
  services.models.script = new ScriptedModel(list(body, "script") as readonly ScriptTurn[])
}
