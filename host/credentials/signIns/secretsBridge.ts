import { attempt } from "../../../common/failure.ts"
import type { Host } from "../../host.ts"
import type { SecretsVault } from "./secretsVault.ts"

/** Answers the page's `secrets`. None of its answers holds a password. */
export function registerSecretsIpc(host: Host, vault: SecretsVault): void {
  host.handle("secrets.list", () => attempt(() => ({ available: vault.available(), secrets: vault.list() })))
  host.handle("secrets.save", (input) => vault.save(input))
  host.handle("secrets.remove", ({ name }) => vault.remove(name))
}
