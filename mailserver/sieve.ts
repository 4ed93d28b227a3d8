/** The extensions that scripts may require (RFC 5228 and its companions). */
export const sieveExtensions = (
  'body comparator-i;ascii-casemap comparator-i;ascii-numeric comparator-i;octet copy date duplicate editheader ' +
  'encoded-character enotify envelope environment ereject extlists fcc fileinto foreverypart ihave imap4flags include ' +
  'index mailbox mailboxid mboxmetadata mime regex reject relational replace servermetadata spamtest spamtestplus ' +
  'special-use subaddress vacation vacation-seconds variables virustest'
).split(' ')

/** Commands with the extension that brings each. */
const commands: Record<string, string> = {
  ...Object.fromEntries(
    ['require', 'if', 'elsif', 'else', 'stop', 'keep', 'discard', 'redirect'].map((name) => [name, '']),
  ),
  ...Object.fromEntries(
    ['fileinto', 'reject', 'ereject', 'vacation', 'foreverypart', 'replace'].map((name) => [name, name]),
  ),
  ...Object.fromEntries(['setflag', 'addflag', 'removeflag'].map((name) => [name, 'imap4flags'])),
  ...Object.fromEntries(['addheader', 'deleteheader'].map((name) => [name, 'editheader'])),
  ...Object.fromEntries(['include', 'return', 'global'].map((name) => [name, 'include'])),
  set: 'variables',
  notify: 'enotify',
  break: 'foreverypart',
  error: 'ihave',
}

/**
 * Only group 1 captures, so blanks and comments match without yielding a token. The multi-line
 * "text:" form stands before the words, otherwise "text" would be taken as a word and the colon
 * would not fit. The sticky flag makes each match start exactly at lastIndex, so no character can
 * be skipped unnoticed.
 */
const token =
  /\s+|#[^\n]*|\/\*[\s\S]*?\*\/|(text:[ \t]*(?:#[^\n]*)?\r?\n(?:[\s\S]*?\r?\n)?\.(?:\r?\n|$)|"(?:\\[\s\S]|[^"\\])*"|:?[a-z_]\w*|\d+[kmg]?|[[\](){},;])/iy

/** What is wrong with a script, or null. */
export function sieveError(script: string): string | null {
  try {
    // The whole script is split into tokens before the grammar is checked. An unreadable character
    // near the end is therefore reported before a grammar error near the start.
    new Checker(tokensOf(script)).check()
    return null
  } catch (error) {
    // Only a SyntaxError describes the script. Any other error is a failure of the program and
    // goes on to the caller.
    if (error instanceof SyntaxError) return error.message
    throw error
  }
}

function tokensOf(script: string): string[] {
  const tokens: string[] = []
  // The expression is shared by all calls and remembers its position, which is the end of the
  // previous script after a successful run.
  token.lastIndex = 0
  while (token.lastIndex < script.length) {
    // A failed match sets lastIndex back to 0, so the position for the message has to be saved
    // first.
    const start = token.lastIndex
    const match = token.exec(script)
    if (!match) throw new SyntaxError(`Unexpected text in line ${script.slice(0, start).split('\n').length}.`)
    if (match[1] !== undefined) tokens.push(match[1])
  }
  return tokens
}

/**
 * A multi-line text also begins with a letter and has to be excluded here.
 */
const isWord = (text: string | undefined) => text !== undefined && /^[a-z_]/i.test(text) && !/^text:/i.test(text)
const isText = (text: string | undefined) => text !== undefined && /^("|text:)/i.test(text)

/** Follows the grammar: commands with arguments, each ended by ";" or a block of commands. */
class Checker {
  readonly #tokens: string[]
  /**
   * Basic commands have the empty text as their extension. With it in the set from the start, they
   * pass the same check as all others.
   */
  readonly #required = new Set([''])
  #at = 0

  constructor(tokens: string[]) {
    this.#tokens = tokens
  }

  check(): void {
    while (this.#at < this.#tokens.length) this.#command()
  }

  get #next(): string | undefined {
    return this.#tokens[this.#at]
  }

  #take(wanted: string): void {
    if (this.#next !== wanted) throw new SyntaxError(`Expected ${wanted} before ${this.#next ?? 'the end'}.`)
    this.#at++
  }

  #command(): void {
    const name = this.#next?.toLowerCase() ?? ''
    // The own-property check keeps names such as "constructor" from finding something inherited.
    // Undefined means an unknown command, while the empty text means that no extension is needed.
    const extension = isWord(this.#next) && Object.hasOwn(commands, name) ? commands[name] : undefined
    if (extension === undefined) throw new SyntaxError(`Unknown command ${this.#next ?? 'at the end'}.`)
    if (!this.#required.has(extension)) throw new SyntaxError(`${name} needs require "${extension}".`)
    this.#at++
    const start = this.#at
    this.#arguments()
    // The slice holds all argument tokens, including brackets and commas, so only the texts are
    // kept. They are recorded at once, and the commands that follow may use them.
    if (name === 'require') this.#require(this.#tokens.slice(start, this.#at).filter(isText))
    if (this.#next === '{') this.#block()
    else this.#take(';')
  }

  #block(): void {
    this.#take('{')
    // If the closing brace is missing, the next command finds no token and throws, which ends the
    // loop.
    while (this.#next !== '}') this.#command()
    this.#take('}')
  }

  #require(names: string[]): void {
    for (const quoted of names) {
      const name = quoted.slice(1, -1)
      if (!sieveExtensions.includes(name)) throw new SyntaxError(`Unknown extension ${quoted}.`)
      this.#required.add(name)
    }
  }

  /** Texts, numbers, tags and lists, then perhaps a test with arguments of its own or a list of tests. */
  #arguments(): void {
    // The first character is enough to recognize tags, numbers and lists. In "vacation :days 1
    // text:...", three tokens are passed before the semicolon stops the loop.
    while (isText(this.#next) || /^[:\d[]/.test(this.#next ?? '')) {
      if (this.#next === '[') this.#list(']', () => this.#text())
      else this.#at++
    }
    // Tests nest through this call: in "not exists "X"", the arguments of "not" are the test
    // "exists", whose argument is "X".
    if (this.#next === '(') this.#list(')', () => this.#test())
    else if (isWord(this.#next)) this.#test()
  }

  /**
   * The caller has already seen the opening mark, so it is skipped unchecked. At least one member
   * is needed, so "[]" is an error.
   */
  #list(end: string, member: () => void): void {
    this.#at++
    member()
    while (this.#next === ',') {
      this.#at++
      member()
    }
    this.#take(end)
  }

  #text(): void {
    if (!isText(this.#next)) throw new SyntaxError(`Expected a text before ${this.#next ?? 'the end'}.`)
    this.#at++
  }

  #test(): void {
    if (!isWord(this.#next)) throw new SyntaxError(`Expected a test before ${this.#next ?? 'the end'}.`)
    this.#at++
    this.#arguments()
  }
}
