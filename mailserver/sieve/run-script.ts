/*
 * Carries out the commands of a parsed script and returns a list of actions, without touching a
 * mailbox itself. Variables and flags live in a Scope made anew for each run, while ScriptRun
 * gathers the actions and remembers whether the message is still to stay in the Inbox. That filing
 * is appended after the commands have ended, so it follows the explicit actions. A "fileinto"
 * takes the flags current at that moment, and later flag commands don't change them.
 */
import { evaluateTest } from './evaluate-test.ts'
import { SIEVE_EXTENSIONS, UNSUPPORTED_EXTENSIONS } from './extensions.ts'
import type { Node, Script } from './parse-script.ts'
import { type Environment, type IncomingMail, Scope, splitFlags } from './scope.ts'

/** A folder by its id, its special use or its path. They are tried in this order. */
export interface Destination {
  id?: string
  role?: string
  path?: string
  /** Creates the folder at the path if it doesn't exist. */
  creates?: boolean
}

export interface VacationReply {
  text: string
  /** Whether the text is a MIME entity with headers. */
  isMime: boolean
  subject: string | undefined
  from: string | undefined
  /** The addresses of the user, including the login. */
  addresses: string[]
  /** How long the same sender gets no second reply. */
  seconds: number
  handle: string
}

export type Action =
  | { kind: 'file'; destination: Destination; flags: readonly string[] }
  | { kind: 'redirect'; to: string }
  | { kind: 'reject'; reason: string }
  | { kind: 'reply'; reply: VacationReply }

const inbox: Destination = { role: 'inbox' }
const DAY = 24 * 60 * 60

/** Runs a script. Returns what to do with the message. */
export function runScript(script: Script, mail: IncomingMail, environment: Environment): Action[] {
  // An unknown extension turns the whole script off, and the message just goes to the Inbox. This
  // check comes first, so a script that also requires an unsupported extension doesn't throw.
  const unknown = [...script.required].find((name) => !SIEVE_EXTENSIONS.includes(name))
  if (unknown !== undefined) return [{ kind: 'file', destination: inbox, flags: [] }]
  const missing = [...script.required].find((name) => UNSUPPORTED_EXTENSIONS.includes(name))
  if (missing !== undefined) throw new Error(`The development mail server doesn't support "${missing}" in scripts.`)
  return new ScriptRun(new Scope(mail, environment)).actions(script.commands)
}

class ScriptRun {
  readonly #scope: Scope
  readonly #actions: Action[] = []
  /**
   * The flags with which the message remains in the Inbox. If the list is empty, the current flags apply. Undefined if
   * the message doesn't remain there.
   */
  #implicitKeep: readonly string[] | undefined = []

  constructor(scope: Scope) {
    this.#scope = scope
  }

  actions(commands: readonly Node[]): Action[] {
    this.#block(commands)
    // An empty list is truthy, so only undefined prevents this filing. A "stop" doesn't, as the
    // result of #block is ignored.
    if (this.#implicitKeep) this.#file(inbox, this.#implicitKeep.length > 0 ? this.#implicitKeep : this.#flags())
    return this.#actions
  }

  /** Runs commands in order. Returns false after a "stop". */
  #block(commands: readonly Node[]): boolean {
    let isDecided = false
    for (const command of commands) {
      if (command.name === 'if') isDecided = false
      if (['if', 'elsif', 'else'].includes(command.name)) {
        // Once a branch is taken, the tests of the later ones aren't evaluated. This matters
        // because a test can replace the matches in the scope.
        const isTaken: boolean = !isDecided && (command.name === 'else' || evaluateTest(command.tests[0]!, this.#scope))
        isDecided ||= isTaken
        // Passes a "stop" in a nested block on to the outer ones.
        if (isTaken && !this.#block(command.block)) return false
      } else if (command.name === 'stop') return false
      else this.#command(command)
    }
    return true
  }

  #command({ name, args, tags }: Node): void {
    const scope = this.#scope
    switch (name) {
      case 'require':
        return
      // A later command can undo both, contrary to RFC 5228, section 4.4.
      case 'keep':
        // Fixes the flags if there are some. Otherwise the list is empty, as at the start, and
        // flags added later still apply.
        this.#implicitKeep = this.#flags(tags)
        return
      case 'discard':
        this.#implicitKeep = undefined
        return
      case 'fileinto':
        // A "keep" with flags survives: after addflag "a"; keep; addflag "b"; fileinto "Work"; the
        // message is filed in Work with a and b, then in the Inbox with a. A "keep" without flags
        // is cancelled like the implicit one.
        if (!tags.has('copy') && this.#implicitKeep?.length === 0) this.#implicitKeep = undefined
        this.#file(
          {
            ...(tags.has('mailboxid') && { id: scope.text(tags.get('mailboxid')) }),
            ...(tags.has('specialuse') && { role: scope.text(tags.get('specialuse')).slice(1).toLowerCase() }),
            path: scope.text(args[0]),
            creates: tags.has('create'),
          },
          this.#flags(tags),
        )
        return
      case 'redirect':
        if (!tags.has('copy')) this.#implicitKeep = undefined
        this.#actions.push({ kind: 'redirect', to: scope.text(args[0]) })
        return
      case 'reject':
      case 'ereject':
        this.#implicitKeep = undefined
        this.#actions.push({ kind: 'reject', reason: scope.text(args[0]) })
        return
      case 'vacation':
        this.#actions.push({ kind: 'reply', reply: this.#reply(args, tags) })
        return
      case 'setflag':
      case 'addflag':
      case 'removeflag':
        this.#changeFlags(name, args)
        return
      case 'set':
        // The name is stored in lower case because the expansion of variables looks it up that
        // way.
        scope.variables.set(scope.text(args[0]).toLowerCase(), applyModifiers(scope.text(args[1]), tags))
        return
      default:
        // Reached by a command without a case above. The conditional commands and "stop" never get
        // here, as #block handles them.
        throw new Error(`The script ended with "${name}".`)
    }
  }

  #file(destination: Destination, flags: readonly string[]): void {
    this.#actions.push({ kind: 'file', destination, flags })
  }

  #flags(tags?: Node['tags']): readonly string[] {
    return tags?.has('flags') ? splitFlags(this.#scope.texts(tags.get('flags'))) : this.#scope.flags.get('')!
  }

  #changeFlags(name: string, args: Node['args']): void {
    const { flags } = this.#scope
    // With two arguments, the first names the variable to change. With one, the flags under the
    // empty name change.
    const variable = args.length > 1 ? this.#scope.text(args[0]).toLowerCase() : ''
    const flagSet = new Set(splitFlags(this.#scope.texts(args.at(-1))))
    const before = new Set(flags.get(variable))
    const after = { setflag: flagSet, addflag: before.union(flagSet), removeflag: before.difference(flagSet) }[name]!
    // Stores a new array, because the old one may already be part of an action and mustn't change
    // there.
    flags.set(variable, [...after])
  }

  /**
   * The tag "seconds" wins over "days", even if it is 0. Without both, the interval is 30 days, or
   * 2592000 seconds. Without a handle, the JSON of subject, sender and text takes its place, so a
   * change to one of them gives a new handle.
   */
  #reply(args: Node['args'], tags: Node['tags']): VacationReply {
    const { mail } = this.#scope
    const optional = (name: string) => (tags.has(name) ? this.#scope.text(tags.get(name)) : undefined)
    const text = this.#scope.text(args[0])
    const [subject, from] = [optional('subject'), optional('from')]
    return {
      text,
      isMime: tags.has('mime'),
      subject,
      from,
      addresses: [mail.to, ...this.#scope.texts(tags.get('addresses'))],
      seconds: Number(tags.get('seconds') ?? Number(tags.get('days') ?? 30) * DAY),
      handle: optional('handle') ?? JSON.stringify([subject, from, text]),
    }
  }
}

/**
 * With "length" the other modifiers have no effect, and code points are counted, not UTF-16 units.
 * The case of the whole text changes before that of the first letter, so "lower" with "upperfirst"
 * turns "bREAD" into "Bread". Wildcards are escaped last.
 */
function applyModifiers(text: string, tags: Node['tags']): string {
  if (tags.has('length')) return String(Array.from(text).length)
  let value = text
  if (tags.has('lower')) value = value.toLowerCase()
  if (tags.has('upper')) value = value.toUpperCase()
  if (tags.has('lowerfirst')) value = value.slice(0, 1).toLowerCase() + value.slice(1)
  if (tags.has('upperfirst')) value = value.slice(0, 1).toUpperCase() + value.slice(1)
  return tags.has('quotewildcard') ? value.replace(/[*?\\]/g, '\\$&') : value
}
