const CONTROL_CHARACTERS = /[\p{Cc}\u2028\u2029]/u

/**
 * Matches comments and strings first, so that no words in them are taken for commands, then words and single
 * characters. Unclosed comments and strings extend to the end of the script.
 */
const TOKEN =
  /#[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|text:[ \t]*(?:#[^\n]*)?\r?\n[\s\S]*?(?:(?<=\n)\.\r?\n|$)|"(?:\\[\s\S]|[^"\\])*(?:"|\\?$)|[a-z_]\w*|\S/gi

/** Scripts can always require these, so servers don't list them (RFC 5228, section 2.7.3). */
const BUILT_IN_EXTENSIONS = ['comparator-i;octet', 'comparator-i;ascii-casemap']

export function quote(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&')}"`
}

/** The extension that `quoteUserText` may need. */
export const VARIABLES = 'variables'
/** A variable that is always empty. */
// biome-ignore lint/suspicious/noTemplateCurlyInString: a variable of Sieve
const EMPTY_VARIABLE = '${_}'

/**
 * Quotes a text that a user has entered. Some mail servers expand variables in any script, so that "${offer}" would
 * match all messages. Some also treat the character after an escaped backslash as escaped, even the closing quote. An
 * empty variable in between prevents both.
 */
export function quoteUserText(text: string): string {
  return quote(text).replace(/\\\\|\$(?=\{)/g, (match) => match + EMPTY_VARIABLE)
}

/** Whether a text is well-formed, without line breaks and control characters. */
export function isPlainLine(text: string): boolean {
  return text.isWellFormed() && !CONTROL_CHARACTERS.test(text)
}

/** Returns the extensions in the `require` commands of a script. */
export function requiredExtensions(source: string): string[] {
  const names = new Set<string>()
  let isRequire = false
  for (const [token] of source.matchAll(TOKEN)) {
    if (token.toLowerCase() === 'require') isRequire = true
    else if (token === ';') isRequire = false
    else if (isRequire && token.startsWith('"')) names.add(token.slice(1, -1).replace(/\\([\s\S])/g, '$1'))
  }
  return [...names].filter((name) => !BUILT_IN_EXTENSIONS.includes(name))
}
