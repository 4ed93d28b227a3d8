// Checks the imports between folders: they have to follow the order below, and neighboring folders must not form
// cycles.
import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Each folder may import from those in the lines above it, but not from those in the same line. "shared", "server" and
 * "web" stand for the files directly in them.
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
  server/accounts  server/mail
  server/calendar  server/push
  server/contacts
  server/files
  server/office
  server

  web/lib
  web/safe-html
  web/api
  web/ui
  web/styles
  web/preview
  web/workspace
  web/events
  web/mail  web/compose  web/calendar  web/contacts  web/files
  web/settings
  web/shell
  web/app  web/studies  web/desktop
  web

  desktop  tools  e2e  bench
`

/** Programs can import from "shared". These may also import certain folders of other programs. */
const ALLOWED_IMPORTS: Record<string, RegExp> = {
  mailserver: /^server\/(mime|jmap-host)$/,
  desktop: /^server/,
  tools: /./,
  e2e: /./,
  bench: /./,
}

/** Files with types that all features use, and that refer to the features' own types. They are exempt. */
const SHARED_TYPES = ['server/app-context.ts', 'server/config-types.ts', 'server/session-types.ts']

const levels = new Map(
  LAYERS.split('\n').flatMap((line, level) => (line.match(/\S+/g) ?? []).map((place) => [place, level])),
)

/** Returns why a file must not import another one, or undefined if it may. */
export function findViolation(file: string, imported: string): string | undefined {
  const [from, to] = [layerOf(file), layerOf(imported)]
  for (const place of [from, to]) {
    if (!levels.has(place)) return `${place} is missing in the list of folders in tools/layers.ts. Add it there.`
  }
  if (from === to || SHARED_TYPES.includes(file) || SHARED_TYPES.includes(imported)) return undefined
  const [program, other] = [from, to].map((place) => place.split('/', 1)[0]!) as [string, string]
  if (program !== other && other !== 'shared') {
    if (isTest(file) || ALLOWED_IMPORTS[program]?.test(to)) return undefined
    return `${file} must not import ${imported}: ${program} may not use ${to}.`
  }
  if (levels.get(to)! < levels.get(from)!) return undefined
  return `${file} must not import ${imported}: ${to} is not above ${from} in the list in tools/layers.ts.`
}

function layerOf(file: string): string {
  const [program = '', folder = '', ...rest] = file.split('/')
  if (!['shared', 'server', 'web'].includes(program)) return program
  if (rest.length > 0) return `${program}/${folder}`
  return levels.has(file) ? file : program
}

/**
 * Describes each cycle of imports between neighboring folders. None of these folders can be understood without the
 * others.
 */
export function findCycles(imports: [file: string, imported: string][]): string[] {
  const steps = new Map<string, Map<string, string>>()
  for (const [file, imported] of imports) {
    const [from, to] = siblingFolders(file, imported) ?? []
    if (from && to) steps.set(from, (steps.get(from) ?? new Map()).set(to, `${file} imports ${imported}`))
  }
  const cycles = new Map<string, string>()
  for (const folder of steps.keys()) {
    const cycle = shortestCycle(steps, folder)
    if (!cycle || cycles.has(cycle.toSorted().join())) continue
    const reasons = cycle.map((each, index) => steps.get(each)!.get(cycle[(index + 1) % cycle.length]!))
    cycles.set(cycle.toSorted().join(), `${cycle.join(', ')} import each other in a cycle: ${reasons.join(', ')}.`)
  }
  return [...cycles.values()]
}

/**
 * Returns the neighboring folders that contain the two files, or undefined if one file is in a parent folder of the
 * other.
 */
function siblingFolders(file: string, imported: string): [string, string] | undefined {
  const [from, to] = [file.split('/'), imported.split('/')]
  const depth = from.findIndex((name, index) => name !== to[index])
  if (depth >= from.length - 1 || depth >= to.length - 1) return undefined
  return [from.slice(0, depth + 1).join('/'), to.slice(0, depth + 1).join('/')]
}

function shortestCycle(steps: Map<string, Map<string, string>>, start: string): string[] | undefined {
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
  const matches = readFileSync(file, 'utf8').matchAll(/\b(?:from|import)\s*\(?\s*'(\.[^']+)'/g)
  return Array.from(matches, ([, path]) => join(dirname(file), path!))
}

if (import.meta.main) {
  process.chdir(join(import.meta.dirname, '..'))
  const files = globSync('*/**/*.{ts,tsx}', { exclude: ['node_modules/**', 'dist/**', 'web/dist/**'] })
  const imports = files.flatMap((file) => importsOf(file).map((imported): [string, string] => [file, imported]))
  const violations = [
    ...files.map((file) => findViolation(file, file)),
    ...imports.map((each) => findViolation(...each)),
  ]
  const cycles = findCycles(imports.filter((each) => !each.some(isTest)))
  const messages = new Set([...violations, ...cycles].filter((message) => message !== undefined))
  for (const message of messages) console.error(message)
  if (messages.size > 0) process.exit(1)
}
