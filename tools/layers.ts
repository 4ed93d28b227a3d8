// Checks that imports point one way. A new folder gets its place in the list below.
import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * From the ground up: each folder may import those in the lines above its own. Those that share a line are strangers.
 * "shared", "server" and "web" are the files directly in them.
 */
const LAYERS = `
  shared/lib
  shared/accounts
  shared/mail
  shared/calendar
  shared/contacts
  shared/files
  shared

  server/lib  server/mime  server/jmap-host
  mailserver
  server/jmap
  server/vault
  server/http
  server/bridge
  server/office-settings.ts
  server/config.ts
  server/accounts  server/mail  server/push
  server/calendar
  server/contacts
  server/files
  server/office
  server

  web/lib
  web/safe-html
  web/api
  web/ui
  web/styles  web/preview
  web/workspace
  web/events
  web/mail  web/compose  web/calendar  web/contacts  web/files
  web/settings
  web/shell
  web/app  web/studies  web/desktop
  web

  desktop  tools  e2e  bench
`

/** Programs that may use more of another than what is shared. */
const ACROSS: Record<string, RegExp> = {
  mailserver: /^server\/(mime|jmap-host)$/,
  desktop: /^server/,
  tools: /./,
  e2e: /./,
  bench: /./,
}

/** What the application hands to all its parts. These are types alone, which may name those of any part. */
const HANDED_DOWN = ['server/app-context.ts', 'server/config-types.ts', 'server/session-types.ts']

const heights = new Map(
  LAYERS.split('\n').flatMap((line, height) => (line.match(/\S+/g) ?? []).map((place) => [place, height])),
)

/** What is wrong with one file importing another, if anything. */
export function breach(file: string, imported: string): string | undefined {
  const [from, to] = [placeOf(file), placeOf(imported)]
  for (const place of [from, to]) {
    if (!heights.has(place)) return `${place} has no place yet: give it one in the list of tools/layers.ts.`
  }
  if (from === to || HANDED_DOWN.includes(file) || HANDED_DOWN.includes(imported)) return undefined
  const [program, other] = [from, to].map((place) => place.split('/', 1)[0]!) as [string, string]
  if (program !== other && other !== 'shared') {
    if (isTest(file) || ACROSS[program]?.test(to)) return undefined
    return `${file} imports ${imported}, but ${program} shares nothing with ${to}.`
  }
  if (heights.get(to)! < heights.get(from)!) return undefined
  return `${file} imports ${imported}, but ${to} does not stand above ${from} in the list of tools/layers.ts.`
}

function placeOf(file: string): string {
  const [program = '', folder = '', ...rest] = file.split('/')
  if (!['shared', 'server', 'web'].includes(program)) return program
  if (rest.length > 0) return `${program}/${folder}`
  return heights.has(file) ? file : program
}

function isTest(file: string): boolean {
  return /\.test\.tsx?$|\/(testing|test-[^/]+)\.tsx?$/.test(file)
}

function importsOf(file: string): string[] {
  const found = readFileSync(file, 'utf8').matchAll(/\b(?:from|import)\s*\(?\s*'(\.[^']+)'/g)
  return Array.from(found, ([, path]) => join(dirname(file), path!))
}

if (import.meta.main) {
  process.chdir(join(import.meta.dirname, '..'))
  const files = globSync('*/**/*.{ts,tsx}', { exclude: ['node_modules/**', 'web/dist/**'] })
  const breaches = files.flatMap((file) => [file, ...importsOf(file)].map((imported) => breach(file, imported)))
  const messages = new Set(breaches.filter((message) => message !== undefined))
  for (const message of messages) console.error(message)
  if (messages.size > 0) process.exit(1)
}
