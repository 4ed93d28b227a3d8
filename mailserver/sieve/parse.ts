/*
 * Turns the text of a script into a tree of commands and tests, checking it on the way against the
 * forms in the grammar. The parser holds one token of lookahead: #take hands it out and reads the
 * next, while the other methods peek at it to decide. Blocks and tests nest through recursion. The
 * extensions declared by "require" collect in one set that later names and tags are checked
 * against, so they count only from the place where they are declared.
 */
import { commands, type Form, TAG_NEEDS, tagsWithValue, tests } from './grammar.ts'

/** Texts, of which a single one is a list too, or a number. */
export type Value = readonly string[] | number

/** A command or a test. */
export interface Node {
  name: string
  tags: ReadonlyMap<string, Value | true>
  args: readonly Value[]
  tests: readonly Node[]
  block: readonly Node[]
}

export interface Script {
  required: ReadonlySet<string>
  commands: readonly Node[]
}

interface Token {
  kind: 'text' | 'number' | 'tag' | 'word' | 'mark' | 'end'
  text: string
  at: number
}

/**
 * Can match nothing at all, so it never fails, and lastIndex is then the start of the next token.
 */
const BLANK = /(?:\s+|#[^\n]*|\/\*[\s\S]*?\*\/)*/y
/**
 * The first form that matches wins, so the order counts: "text:" would otherwise be read as a
 * word. The expressions are sticky and shared, so lastIndex must be set before each use.
 */
const KINDS: [Token['kind'], RegExp][] = [
  ['text', /text:[ \t]*(?:#[^\n]*)?\r?\n((?:[\s\S]*?\r?\n)??)\.(?:\r?\n|$)/iy],
  // As Stalwart reads it: a quote behind a backslash never ends a text, not even behind an escaped one.
  ['text', /"((?:[^"]|(?<=\\)")*)"/y],
  ['number', /(\d+[kmg]?)\b/iy],
  ['tag', /:([a-z_]\w*)/iy],
  ['word', /([a-z_]\w*)/iy],
  ['mark', /([[\](){},;])/y],
]
const UNITS: Record<string, number> = { k: 2 ** 10, m: 2 ** 20, g: 2 ** 30 }

/** Reads a script (RFC 5228). What is wrong with it is thrown as a SyntaxError that says where. */
export function parseScript(source: string): Script {
  return new Parser(source).script()
}

class Parser {
  readonly #source: string
  readonly #required = new Set<string>()
  #next: Token
  /** Where the token ends that was read last. */
  #end = 0

  constructor(source: string) {
    this.#source = source
    this.#next = this.#read(0)
  }

  script(): Script {
    const found: Node[] = []
    while (this.#next.kind !== 'end') found.push(this.#command())
    return { required: this.#required, commands: found }
  }

  #read(from: number): Token {
    BLANK.lastIndex = from
    BLANK.exec(this.#source)
    const at = BLANK.lastIndex
    if (at >= this.#source.length) return { kind: 'end', text: '', at }
    for (const [kind, form] of KINDS) {
      form.lastIndex = at
      const match = form.exec(this.#source)
      if (!match) continue
      this.#end = form.lastIndex
      return { kind, text: contentOf(match), at }
    }
    throw this.#wrong('Unexpected character', at)
  }

  #take(): Token {
    const token = this.#next
    if (token.kind === 'end') throw this.#wrong('Unexpected end of file', token.at)
    // Here #end still belongs to the token being handed out. Reading the next one moves it on.
    this.#next = this.#read(this.#end)
    return token
  }

  #takeMark(wanted: string): void {
    const token = this.#take()
    if (token.kind !== 'mark' || token.text !== wanted) throw this.#wrong(`Expected "${wanted}"`, token.at)
  }

  #isMark(text: string): boolean {
    return this.#next.kind === 'mark' && this.#next.text === text
  }

  #command(): Node {
    const { node, form } = this.#node(commands, 'command')
    // Has to happen before the next command is parsed, as #require looks the names up in this set.
    if (node.name === 'require') for (const name of textsOf(node.args[0])) this.#required.add(name)
    if (!form.block) {
      this.#takeMark(';')
      return node
    }
    const block: Node[] = []
    this.#takeMark('{')
    while (!this.#isMark('}')) block.push(this.#command())
    this.#takeMark('}')
    return { ...node, block }
  }

  #node(forms: Record<string, Form>, kind: string): { node: Node; form: Form } {
    const { text, kind: found, at } = this.#take()
    const name = text.toLowerCase()
    // Object.hasOwn keeps a script word such as "constructor" from finding an inherited property.
    const form = found === 'word' && Object.hasOwn(forms, name) ? forms[name] : undefined
    if (!form) throw this.#wrong(`Unknown ${kind} "${text}"`, at)
    this.#require(form.needs, at)
    const tags = new Map<string, Value | true>()
    const args: Value[] = []
    // Tags and arguments may come in any order. A repeated tag replaces the earlier one, and only
    // the number of arguments is checked here, not their types.
    while (this.#next.kind === 'tag' || this.#startsValue()) {
      if (this.#next.kind === 'tag') tags.set(...this.#tag())
      else args.push(this.#value())
    }
    const [least, most] = form.args ?? [0, 0]
    if (args.length < least || args.length > most) throw this.#wrong(`Wrong number of arguments for "${name}"`, at)
    return { node: { name, tags, args, tests: this.#tests(form), block: [] }, form }
  }

  #tests(form: Form): Node[] {
    if (!form.tests) return []
    if (form.tests === 'one') return [this.#node(tests, 'test').node]
    this.#takeMark('(')
    const found = [this.#node(tests, 'test').node]
    while (this.#isMark(',')) {
      this.#take()
      found.push(this.#node(tests, 'test').node)
    }
    this.#takeMark(')')
    return found
  }

  #tag(): [string, Value | true] {
    const { text, at } = this.#take()
    const name = text.toLowerCase()
    this.#require(Object.hasOwn(TAG_NEEDS, name) ? TAG_NEEDS[name] : undefined, at)
    return [name, tagsWithValue.includes(name) ? this.#value() : true]
  }

  #require(extension: string | undefined, at: number): void {
    if (extension !== undefined && !this.#required.has(extension)) {
      throw this.#wrong(`Undeclared extension "${extension}"`, at)
    }
  }

  #startsValue(): boolean {
    return this.#next.kind === 'text' || this.#next.kind === 'number' || this.#isMark('[')
  }

  #value(): Value {
    const token = this.#take()
    // For 10K the last character gives the factor 1024, so the result is 10240. For 10 it is a
    // digit, which has no unit, so the factor is 1.
    if (token.kind === 'number') return Number.parseInt(token.text, 10) * (UNITS[token.text.at(-1)!.toLowerCase()] ?? 1)
    if (token.kind === 'text') return [token.text]
    if (token.text !== '[') throw this.#wrong('Expected a value', token.at)
    const texts: string[] = []
    // At least one text is needed, so "[]" is rejected. The #take in the condition skips the
    // comma.
    do {
      const member = this.#take()
      if (member.kind !== 'text') throw this.#wrong('Expected a text', member.at)
      texts.push(member.text)
    } while (this.#isMark(',') && this.#take())
    this.#takeMark(']')
    return texts
  }

  #wrong(what: string, at: number): SyntaxError {
    const lines = this.#source.slice(0, at).split('\n')
    return new SyntaxError(`${what} at line ${lines.length}, column ${lines.at(-1)!.length}.`)
  }
}

const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t', '\\': '\\' }

/**
 * Drops a backslash and translates an n, r, t or backslash after it. The lookbehind sees the
 * original text, so in \\r the second backslash and the r both count as escaped, which leaves a
 * backslash and a carriage return. In a "text:" block, a line that starts with two dots loses one.
 */
function contentOf([whole, content = '']: RegExpExecArray): string {
  if (whole.startsWith('"'))
    return content.replace(/(?<=\\)([nrt\\])|\\/g, (_, escaped?: string) => (escaped ? ESCAPED[escaped]! : ''))
  return /^text:/i.test(whole) ? content.replace(/^\.\./gm, '.') : content
}

/** The texts of a value that is no number. */
export function textsOf(value: Value | true | undefined): readonly string[] {
  // Arrays are the only objects among these values, so a number, a tag without a value and a
  // missing argument all give an empty list.
  return typeof value === 'object' ? value : []
}
