import type { Readable } from "node:stream"
import { messageOf } from "../../../common/failure.ts"
import { isRecord, parseJson } from "../../../common/json.ts"
import type { CliEngineId } from "../../../common/records/chat.ts"
import type { CliEngineEvent, CliTurnRequest } from "../../../common/records/terminals.ts"
import { isFolder } from "../../files/answering.ts"
import { withTemporaryFile } from "../../files/temporaryFile.ts"
import type { Host, StreamRun } from "../../host.ts"
import { endProcessTree, startProcess } from "../../processes/processTree.ts"
import { readLines } from "../../processes/readLines.ts"
import type { Program } from "../../processes/startProgram.ts"
import { type FoundTool, findTool } from "../findTool.ts"
import { type Appendix, withAppendix } from "./appendix.ts"
import { claudeEngine } from "./claudeEngine.ts"
import { codexEngine } from "./codexEngine.ts"
import type { CliTurnOptions, Engine, EngineReader } from "./engine.ts"
import { grokEngine } from "./grokEngine.ts"
import { createParagraphs } from "./paragraphs.ts"

const CLI_ENGINE_IMPLS: Readonly<Record<CliEngineId, Engine>> = {
  claude: claudeEngine,
  codex: codexEngine,
  grok: grokEngine,
}

const KEPT_ERROR_CHARS = 2000
const SHOWN_ERROR_CHARS = 400
/** What an agent leaves running may keep its output open. */
const LAST_OUTPUT_MS = 1000

type Stream = Pick<StreamRun<"cliStream">, "signal" | "send">

/** Runs one turn of a chat as one process of the agent, on the user's own subscription. It has no time limit. */
export async function runCliTurn(
  host: Host,
  id: CliEngineId,
  request: CliTurnRequest,
  { signal, send }: Stream,
  appendix: Appendix,
): Promise<void> {
  const engine = CLI_ENGINE_IMPLS[id]
  const turn = await withAppendix(id, request, appendix)
  const cwd = turn.cwd || host.shell.paths.home()
  // The system would say that the agent is missing.
  if (!(await isFolder(cwd))) throw new Error(`The working folder ${cwd} does not exist.`)
  const tool = await findTool(host, id)
  const failed = (reason: string) => new Error(`${engine.name} failed to start: ${reason}. ${engine.installAdvice}`)
  if (!tool) throw failed(`\`${id}\` was not found`)
  const reader = await engine.read(turn, host.shell.paths.home())

  const run = async (promptFile?: string) => {
    if (signal.aborted) return
    const child = await startAgent(engine, { ...turn, promptFile }, cwd, tool)
    try {
      await follow(child, engine, reader, { signal, send })
    } catch (error) {
      throw failed(messageOf(error))
    }
  }
  await (engine.input ? run() : withTemporaryFile("prompt.txt", turn.prompt, run))
}

async function startAgent(
  engine: Engine,
  turn: CliTurnOptions,
  cwd: string,
  { program, env }: FoundTool,
): Promise<Program> {
  const input = engine.input?.(turn)
  try {
    const child = await startProcess(program, engine.args(turn), {
      cwd,
      env,
      stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
    })
    child.stdin?.on("error", () => {}) // How it ended says more than that it did not listen.
    child.stdin?.end(input)
    return child
  } catch (error) {
    // What it was given is at fault, such as a persona that is too long for a command line.
    throw new Error(`Could not start ${engine.name}: ${messageOf(error)}`)
  }
}

async function follow(child: Program, engine: Engine, reader: EngineReader, stream: Stream): Promise<void> {
  /** There once the agent has said its last word. */
  let ending: Promise<void> | undefined
  const sendLast = async (event: CliEngineEvent) =>
    stream.send(event.type === "done" && reader.complete ? await reader.complete(event) : event)
  const eventsOf = createParagraphs()
  const stderrTail = keepEnd(child.stderr)
  const lines = readLines(child.stdout, (texts) => {
    const output = texts.flatMap((text) => {
      const line = parseJson(text)
      return isRecord(line) ? reader.handleLine(line) : []
    })
    for (const event of eventsOf(output)) {
      if (ending) return
      if (event.type === "done" || event.type === "error") ending = sendLast(event)
      else stream.send(event)
    }
  })

  const end = () => {
    // What an agent has left running after its answer, such as a server, is meant to stay.
    if (!ending) void endProcessTree(child.pid)
  }
  if (stream.signal.aborted) end()
  stream.signal.addEventListener("abort", end)
  const code = await exitOf(child).finally(() => stream.signal.removeEventListener("abort", end))
  lines.finish()
  if (ending) return ending
  const said = (stderrTail() + (reader.notices ?? "")).slice(-KEPT_ERROR_CHARS)
  const advice = engine.signIn.words.test(said) ? ` ${engine.signIn.advice}` : ""
  const tail = said && `\n${said.slice(-SHOWN_ERROR_CHARS)}`
  const error = `${engine.name} exited (code ${code}) without a result.${advice}${tail}`
  stream.send({ type: "error", error, sessionId: reader.currentSession })
}

/** Null when a signal has ended it. */
function exitOf(child: Program): Promise<number | null> {
  return new Promise((resolve) => {
    child.once("exit", (code) => {
      const timer = setTimeout(() => {
        child.stdout?.destroy()
        child.stderr?.destroy()
      }, LAST_OUTPUT_MS)
      child.once("close", () => {
        clearTimeout(timer)
        resolve(code)
      })
    })
  })
}

function keepEnd(output: Readable | null): () => string {
  let end = ""
  output?.setEncoding("utf8").on("data", (text: string) => {
    end = (end + text).slice(-KEPT_ERROR_CHARS)
  })
  return () => end
}
