// Checks that imports point one way: between the folders listed below, and between those next to each other at any depth.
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

/** Each circle of folders next to each other, with an import for each step: none of them can be understood alone. */
export function circlesAmong(imports: [file: string, imported: string][]): string[] {
  const steps = new Map<string, Map<string, string>>()
  for (const [file, imported] of imports) {
    const [from, to] = foldersApart(file, imported) ?? []
    if (from && to) steps.set(from, (steps.get(from) ?? new Map()).set(to, `${file} imports ${imported}`))
  }
  const circles = new Map<string, string>()
  for (const folder of steps.keys()) {
    const circle = shortestCircle(steps, folder)
    if (!circle || circles.has(circle.toSorted().join())) continue
    const reasons = circle.map((each, index) => steps.get(each)!.get(circle[(index + 1) % circle.length]!))
    circles.set(circle.toSorted().join(), `${circle.join(', ')} import each other in a circle: ${reasons.join(', ')}.`)
  }
  return [...circles.values()]
}

/** The folders next to each other that two files are in, or undefined if one file is above the other. */
function foldersApart(file: string, imported: string): [string, string] | undefined {
  const [from, to] = [file.split('/'), imported.split('/')]
  const depth = from.findIndex((name, index) => name !== to[index])
  if (depth >= from.length - 1 || depth >= to.length - 1) return undefined
  return [from.slice(0, depth + 1).join('/'), to.slice(0, depth + 1).join('/')]
}

function shortestCircle(steps: Map<string, Map<string, string>>, start: string): string[] | undefined {
  const paths = [[start]]
  const visited = new Set<string>()
  for (const path of paths) {
    for (const next of steps.get(path.at(-1)!)?.keys() ?? []) {
      if (next === start) return path
      if (!visited.has(next)) paths.push([...path, next])
      visited.add(next)
    }
  }
  return undefined
}

function isTest(file: string): boolean {
  return /^e2e\/|\.test\.tsx?$|\/(testing|test-[^/]+)\.tsx?$/.test(file)
}

function importsOf(file: string): string[] {
  const found = readFileSync(file, 'utf8').matchAll(/\b(?:from|import)\s*\(?\s*'(\.[^']+)'/g)
  return Array.from(found, ([, path]) => join(dirname(file), path!))
}

if (import.meta.main) {
  process.chdir(join(import.meta.dirname, '..'))
  const files = globSync('*/**/*.{ts,tsx}', { exclude: ['node_modules/**', 'web/dist/**'] })
  const imports = files.flatMap((file) => importsOf(file).map((imported): [string, string] => [file, imported]))
  const breaches = [...files.map((file) => breach(file, file)), ...imports.map((each) => breach(...each))]
  const circles = circlesAmong(imports.filter((each) => !each.some(isTest)))
  const messages = new Set([...breaches, ...circles].filter((message) => message !== undefined))
  for (const message of messages) console.error(message)
  if (messages.size > 0) process.exit(1)
}
