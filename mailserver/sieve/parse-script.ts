/*
 * Turns the source of a script into a tree of commands and tests. The parser reads tokens directly
 * from the source and looks one token ahead, which is enough to choose between tags, values, tests
 * and blocks. The tables of the grammar decide which names exist, how many arguments they take and
 * which extension they need. Extensions are collected while parsing, so a "require" has to come
 * before the first use. The first error ends the parsing.
 */
import { commands, type Syntax, TAG_EXTENSIONS, tagsWithValue, tests } from './grammar.ts'

/** A list of texts, even for a single one, or a number. */
export type Value = readonly string[] | number

/** A command or a test. */
export interface Node {
  name: string
  /**
   * The keys are in lower case and have no colon. True stands for a tag without a value, and the
   * last one counts if a tag is repeated.
   */
  tags: ReadonlyMap<string, Value | true>
  args: readonly Value[]
  tests: readonly Node[]
  /**
   * Empty for tests and for commands without a block.
   */
  block: readonly Node[]
}

export interface Script {
  required: ReadonlySet<string>
  commands: readonly Node[]
}

interface Token {
  kind: 'text' | 'number' | 'tag' | 'word' | 'mark' | 'end'
  text: string
  /**
   * The offset of the first character in the source, from which error messages get their line and
   * column.
   */
  at: number
}

/**
 * This also matches nothing at all, so it can't fail, and its lastIndex is where the next token
 * starts.
 */
const BLANK = /(?:\s+|#[^\n]*|\/\*[\s\S]*?\*\/)*/y
/**
 * The first pattern that matches wins. The multi-line text has to come before the words, or "text"
 * would be read as a word.
 */
const KINDS: [Token['kind'], RegExp][] = [
  ['text', /text:[ \t]*(?:#[^\n]*)?\r?\n((?:[\s\S]*?\r?\n)??)\.(?:\r?\n|$)/iy],
  // Like on Stalwart, a quote after a backslash never ends a text, even if the backslash is escaped itself.
  ['text', /"((?:[^"]|(?<=\\)")*)"/y],
  ['number', /(\d+[kmg]?)\b/iy],
  ['tag', /:([a-z_]\w*)/iy],
  ['word', /([a-z_]\w*)/iy],
  ['mark', /([[\](){},;])/y],
]
const UNITS: Record<string, number> = { k: 2 ** 10, m: 2 ** 20, g: 2 ** 30 }

/** Parses a script (RFC 5228). If it is invalid, a SyntaxError with the position is thrown. */
export function parseScript(source: string): Script {
  return new Parser(source).parse()
}

class Parser {
  readonly #source: string
  readonly #required = new Set<string>()
  #next: Token
  /** Where the last token ends. */
  #endOfLast = 0

  constructor(source: string) {
    this.#source = source
    // Reading the first token also sets the end of the last token, from which the next read
    // continues.
    this.#next = this.#read(0)
  }

  parse(): Script {
    const commandList: Node[] = []
    while (this.#next.kind !== 'end') commandList.push(this.#command())
    return { required: this.#required, commands: commandList }
  }

  #read(from: number): Token {
    // The expressions are shared and remember a position, so it is set before each use.
    BLANK.lastIndex = from
    BLANK.exec(this.#source)
    const at = BLANK.lastIndex
    if (at >= this.#source.length) return { kind: 'end', text: '', at }
    for (const [kind, pattern] of KINDS) {
      pattern.lastIndex = at
      const match = pattern.exec(this.#source)
      if (!match) continue
      this.#endOfLast = pattern.lastIndex
      return { kind, text: contentOf(match), at }
    }
    throw this.#syntaxError('Unexpected character', at)
  }

  #take(): Token {
    const token = this.#next
    // The end can't be taken. Every loop that waits for a closing mark therefore stops with an
    // error if the mark is missing.
    if (token.kind === 'end') throw this.#syntaxError('Unexpected end of file', token.at)
    this.#next = this.#read(this.#endOfLast)
    return token
  }

  #expectMark(mark: string): void {
    const token = this.#take()
    if (token.kind !== 'mark' || token.text !== mark) throw this.#syntaxError(`Expected "${mark}"`, token.at)
  }

  #isMark(text: string): boolean {
    return this.#next.kind === 'mark' && this.#next.text === text
  }

  #command(): Node {
    const { node, syntax } = this.#node(commands, 'command')
    // The names are added before the next command is parsed, so that it can already use them.
    if (node.name === 'require') for (const name of textsOf(node.args[0])) this.#required.add(name)
    if (!syntax.block) {
      this.#expectMark(';')
      return node
    }
    const block: Node[] = []
    this.#expectMark('{')
    while (!this.#isMark('}')) block.push(this.#command())
    this.#expectMark('}')
    return { ...node, block }
  }

  #node(syntaxes: Record<string, Syntax>, kind: string): { node: Node; syntax: Syntax } {
    const { text, kind: tokenKind, at } = this.#take()
    const name = text.toLowerCase()
    // The own-property check keeps names such as "constructor" from finding something inherited.
    const syntax = tokenKind === 'word' && Object.hasOwn(syntaxes, name) ? syntaxes[name] : undefined
    if (!syntax) throw this.#syntaxError(`Unknown ${kind} "${text}"`, at)
    this.#require(syntax.extension, at)
    const tags = new Map<string, Value | true>()
    const args: Value[] = []
    // Tags and arguments may be mixed. A value directly after a tag that needs one is consumed
    // with the tag, so it doesn't count as an argument below.
    while (this.#next.kind === 'tag' || this.#startsValue()) {
      if (this.#next.kind === 'tag') tags.set(...this.#tag())
      else args.push(this.#value())
    }
    const [min, max] = syntax.args ?? [0, 0]
    if (args.length < min || args.length > max) throw this.#syntaxError(`Wrong number of arguments for "${name}"`, at)
    return { node: { name, tags, args, tests: this.#tests(syntax), block: [] }, syntax }
  }

  #tests(syntax: Syntax): Node[] {
    if (!syntax.tests) return []
    if (syntax.tests === 'one') return [this.#node(tests, 'test').node]
    this.#expectMark('(')
    const testList = [this.#node(tests, 'test').node]
    while (this.#isMark(',')) {
      this.#take()
      testList.push(this.#node(tests, 'test').node)
    }
    this.#expectMark(')')
    return testList
  }

  #tag(): [string, Value | true] {
    const { text, at } = this.#take()
    const name = text.toLowerCase()
    this.#require(Object.hasOwn(TAG_EXTENSIONS, name) ? TAG_EXTENSIONS[name] : undefined, at)
    // In "vacation :days 1 "Away"", the number belongs to the tag and the text remains as the only
    // argument.
    return [name, tagsWithValue.includes(name) ? this.#value() : true]
  }

  #require(extension: string | undefined, at: number): void {
    if (extension !== undefined && !this.#required.has(extension)) {
      throw this.#syntaxError(`Undeclared extension "${extension}"`, at)
    }
  }

  #startsValue(): boolean {
    return this.#next.kind === 'text' || this.#next.kind === 'number' || this.#isMark('[')
  }

  #value(): Value {
    const token = this.#take()
    // For "10K", parseInt stops at the letter and gives 10, and the unit makes it 10240. For "10",
    // the last character is a digit, which is no unit, so the factor is 1.
    if (token.kind === 'number') return Number.parseInt(token.text, 10) * (UNITS[token.text.at(-1)!.toLowerCase()] ?? 1)
    if (token.kind === 'text') return [token.text]
    if (token.text !== '[') throw this.#syntaxError('Expected a value', token.at)
    const texts: string[] = []
    do {
      const member = this.#take()
      if (member.kind !== 'text') throw this.#syntaxError('Expected a text', member.at)
      texts.push(member.text)
    } while (this.#isMark(',') && this.#take())
    this.#expectMark(']')
    return texts
  }

  #syntaxError(message: string, at: number): SyntaxError {
    // Lines count from 1, but the column is the number of characters before the position, so it
    // starts at 0.
    const lines = this.#source.slice(0, at).split('\n')
    return new SyntaxError(`${message} at line ${lines.length}, column ${lines.at(-1)!.length}.`)
  }
}

const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t', '\\': '\\' }

function contentOf([whole, content = '']: RegExpExecArray): string {
  if (whole.startsWith('"'))
    return content.replace(/(?<=\\)([nrt\\])|\\/g, (_, escaped?: string) => (escaped ? ESCAPED[escaped]! : ''))
  // In a multi-line text, a line that starts with a dot is written with two, since a single dot
  // ends the text.
  return /^text:/i.test(whole) ? content.replace(/^\.\./gm, '.') : content
}

/** Returns the texts of a value, or none if it is a number. */
export function textsOf(value: Value | true | undefined): readonly string[] {
  // A missing tag and a tag without a value also give an empty list, so callers can read optional
  // tags without a check.
  return typeof value === 'object' ? value : []
}
