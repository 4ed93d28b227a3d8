const BREAKING = /[\p{Cc}\u2028\u2029]/u

/** Comments and texts, whose words are no commands, then words and single characters; what has no end runs to the last. */
const TOKEN =
  /#[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|text:[ \t]*(?:#[^\n]*)?\r?\n[\s\S]*?(?:(?<=\n)\.\r?\n|$)|"(?:\\[\s\S]|[^"\\])*(?:"|\\?$)|[a-z_]\w*|\S/gi

/** Requiring these is allowed everywhere; servers do not list them (RFC 5228, section 2.7.3). */
const ALWAYS_THERE = ['comparator-i;octet', 'comparator-i;ascii-casemap']

export function quoted(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&')}"`
}

/** What `chosenText` may need. */
export const VARIABLES = 'variables'
/** One that no script sets. */
// biome-ignore lint/suspicious/noTemplateCurlyInString: a variable of Sieve
const NOTHING = '${_}'

/**
 * A text that somebody chose. Some mail servers fill in variables in any script, so that "${offer}" would match all mail,
 * and take what follows an escaped backslash for escaped, too, even the end of the text. Nothing in between keeps both apart.
 */
export function chosenText(text: string): string {
  return quoted(text).replace(/\\\\|\$(?=\{)/g, (sign) => sign + NOTHING)
}

/** Whether text is well-formed and has no character that breaks a line or a terminal. */
export function isPlainLine(text: string): boolean {
  return text.isWellFormed() && !BREAKING.test(text)
}

/** The extensions that a script's `require` commands name. */
export function requiredExtensions(source: string): string[] {
  const names = new Set<string>()
  let requires = false
  for (const [token] of source.matchAll(TOKEN)) {
    if (token.toLowerCase() === 'require') requires = true
    else if (token === ';') requires = false
    else if (requires && token.startsWith('"')) names.add(token.slice(1, -1).replace(/\\([\s\S])/g, '$1'))
  }
  return [...names].filter((name) => !ALWAYS_THERE.includes(name))
}
