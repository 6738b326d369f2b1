import { assert, test } from "vitest"
import { hostAllowed, idFor, normalizeHost } from "./names.ts"
import { worthRedacting } from "./worthRedacting.ts"

test.each([
  ["Salesforce (sandbox)", "salesforce-sandbox"],
  ["Bob’s Café", "bobs-caf"],
  ["?!", ""],
  [`${"a".repeat(39)} b`, "a".repeat(39)],
])("the label %s gives the id %s", (label, id) => assert.equal(idFor(label, new Map()), id))

test("every label that can be read has an id of its own, and finds it again", () => {
  const labels = new Map([["work", "Почта (work)"]]) // as older versions have named it
  const others = ["Банк (work)", "Магазин", "Сбербанк", "work", "C++", "C#", "工作", "🏦"]
  for (const label of others) labels.set(idFor(label, labels), label)
  assert.equal(labels.size, 1 + others.length)
  for (const [id, label] of labels) {
    assert.match(id, /^[a-z0-9][a-z0-9-]{0,39}$/)
    assert.equal(idFor(` ${label.toUpperCase()} `, labels), id)
  }
})

test.each([
  ["https://API.Example.com:8443/v1?x", "api.example.com"],
  ["*.example.com", "example.com"],
  ["Example.com:443/v1", "example.com"],
  ["", ""],
])("the typed address %s means the host %s", (typed, host) => assert.equal(normalizeHost(typed), host))

test.each([
  ["example.com", "example.com", true],
  ["a.b.example.com.", "*.Example.com", true],
  ["badexample.com", "example.com", false],
  ["example.com.evil.test", "example.com", false],
  ["", "example.com", false],
  ["example.com", "", false],
])("a key for the host of the request %s, with the scope %s: %s", (host, scope, allowed) =>
  assert.equal(hostAllowed(host, scope), allowed),
)

test.each([
  ["8080", false],
  ["2026-01-31 12", false],
  ["production", false],
  ["undefined", false],
  ["Short1", false],
  ["aB3aB3aB", true],
  ["ABCDEFGHIJKL", true],
  ["a".repeat(20), false],
  ["a".repeat(21), true],
  ["snake_casing", true],
])("%s is taken for a credential: %s", (value, expected) => assert.equal(worthRedacting(value, "API_KEY"), expected))

test.each([
  ["LIVE_SERVER_SECRET_KEY", "secret-key", false],
  ["RATE_LIMIT", "60/minute", false],
  ["GOOGLE_APPLICATION_CREDENTIALS", "/home/tom/shop-4f2a1b2c3d4e.json", false],
  ["CDN_URL", "https://d111111abcdef8.cdn.example/assets", false],
  ["MAIL_FROM", "tom@weber-elektro.example", false],
  ["APP_NAME", "Weber Elektro GmbH", false],
  ["TZ", "Europe/Berlin", false],
  ["DB_HOST", "db.weber.example", false],
  ["DB_DATABASE", "shop_production", false],
  ["PGUSER", "reporting_user", false],
  ["PROJECT_DIR", "/home/tom/Shop 2026-aB3xY9", false],
  ["API", "https://api.weber.example/shop/v1", false],
  ["SMTP_AUTH_USER", "tom@weber-elektro.example", false],
  ["ADMINS", "tom@weber-elektro.example,anna@weber-elektro.example", false],
  ["NEXT_PUBLIC_PHONE", "+49 30 1234567", false],
  ["DATABASE_PUBLIC_URL", "postgres://shop:harbor@db.weber.example/shop", true],
  ["ADDRESS", "Hauptstraße 12, 10115 Berlin", false],
  ["GOOGLE_APPLICATION_CREDENTIALS", "./service-account.json", false],
  ["PASSWORD_RESET_URL", "https://weber.example/reset", false],
  ["GITHUB_REPOSITORY", "weber-elektro/shop-frontend", false],
  ["LANG", "de_DE.UTF-8", false],
  ["CHAT_MODEL", "sonnet-3-5-20241022", false],
  ["SENTRY_PROJECT", "web-frontend", false],
  ["FIREBASE_PROJECT_ID", "weber-shop-4f2a1", false],
  ["DATABASE_URL", "file:./dev.db?connection_limit=1&socket_timeout=10", false],
  ["DATABASE_URL", "postgres://postgres:postgres@localhost:5432/shop?schema=public", false],
  ["API", "https://api.weber.example/items?limit=100&offset=0", false],
  ["NODE_OPTIONS", "--max-old-space-size=4096", false],
  ["POSTGRES_IMAGE", "postgres:16.4-alpine", false],
  ["CRON", "*/15 8-18 * * 1-5", false],
  ["DB_PASSWORD", "changeme", false],
  ["GOPRIVATE", "github.com/weber-elektro", false],
  ["TOKEN_TTL", "2592000000", false],
  ["AUTH_REDIRECT", "/dashboard", false],
  ["MNEMONIC", "ozone drill grab fiber curtain grace", true],
  ["DSN", "Server=db;User=shop;Password=geheim26", true],
  ["ADMIN_PASSWORD", "blue-harbor-garden", true],
  ["CHAT_WEBHOOK_URL", "https://chat.example/services/T02AB/x8Gh2kLq", true],
  ["DB_PASSWORD", "Garten Haus Blau", true],
  ["DB_PASSWORD", "tom@weber-elektro.example", true],
  ["DB_NAME", "Vk7-blue-Harbor42", true],
  ["SMTP_USER", "AKIAIOSFODNN7EXAMPLE", true],
  ["DATABASE_URL", "postgres://shop:harbor@db.weber.example/shop", true],
  ["SERVER", "shop:harbor@tcp(db.weber.example:3306)/shop", true],
  ["SERVER", "smtp://tom@weber.example:harbor@mail.weber.example", true],
  ["SERVER", "host=db user=shop password=geheim26 dbname=shop", true],
  ["SERVER", '{"user":"tom@weber.example","password":"geheim26"}', true],
  ["PASSWORD_RESET_EMAIL", "support@weber.example", false],
  ["SERVER", "postgres://$DB_USER:$DB_PASSWORD@db.weber.example/shop", false],
  ["DB_PASSWORD", "$PROD_PASSWORD", false],
  ["ADMINS", "Weber:tom@weber.example", false],
  ["DATABASE_URL", "postgres://root@db/shop?sslkey=certs/client.key&sort_key=created_at", false],
  ["TERMS", "https://weber.example/downloads/AGB-Weber2026.pdf", false],
  ["CALENDAR", "https://weber.example/private-4a7b2c8d9e0f1a2b3c4d/basic.ics", true],
  ["CHAT_WEBHOOK_URL", "https://weber.example/api/v1/hooks/chat", false],
  ["CHAT", "https://chat.example/services/T02AB/x8Gh2kLq", true],
])("%s=%s is taken for a credential: %s", (name, value, expected) =>
  assert.equal(worthRedacting(value, name), expected),
)
