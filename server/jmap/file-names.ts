import { hasControlCharacters } from '../../shared/lib/plain-text.ts'

const ENCODED = /^[!-~]*%[\dA-F]{2}[!-~]*$/i
/** If two files have the same name, mail servers add a number to one of them. */
const NUMBER = / \(\d+\)(?=(?:\.[^.]*)?$)/

/** Characters that some programs don't encode, although most do. */
const UNENCODED_BY_SOME = ['', "!'()*", '$&+,:;=@', "!$&'()*+,:;=@"]
const ENCODED_BY_MOST = /%(?:2[1467-9A-C]|3[ABD]|40)/g
const NEVER_ENCODED = /^[\w.~-]*$/

/**
 * Returns a file name as users know it. Some mail servers store names from WebDAV as they are in the URL, for example
 * "My%20house.jpg".
 */
export function decodeFileName(stored: unknown): string {
  const name = typeof stored === 'string' ? stored : ''
  if (!ENCODED.test(name.replace(NUMBER, ''))) return name
  try {
    const decoded = decodeURIComponent(name)
    return /^\.\.?$|[/\\]/.test(decoded) || hasControlCharacters(decoded) ? name : decoded
  } catch {
    // The name contains a real percent sign.
    return name
  }
}

/** Compares names after normalization, since macOS sends accents as separate characters. */
export function isSameFileName(stored: unknown, name: string): boolean {
  return typeof stored === 'string' && decodeFileName(stored).normalize() === name.normalize()
}

/** Encodes a name as most programs do in the URL of a WebDAV request. */
export function encodeFileName(name: string): string {
  const encoded = encodeURIComponent(name.toWellFormed())
  return encoded.replace(/[!'()*]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)
}

/** All forms in which a name may be stored. */
export function possibleStoredNames(name: string): string[] {
  if (NEVER_ENCODED.test(name)) return [name]
  const forms = [name.normalize(), name.normalize('NFD')]
  const plain = forms.filter((form) => decodeFileName(form) === form)
  const encoded = [...new Set(forms)].flatMap((form) => {
    const byMost = encodeFileName(form)
    const byAll = UNENCODED_BY_SOME.map((characters) =>
      byMost.replace(ENCODED_BY_MOST, (code) =>
        characters.includes(decodeURIComponent(code)) ? decodeURIComponent(code) : code,
      ),
    )
    const [number] = NUMBER.exec(form) ?? []
    return number ? [...byAll, form.split(number).map(encodeFileName).join(number)] : byAll
  })
  const withLowerCaseCodes = encoded.map((form) => form.replace(/%../g, (code) => code.toLowerCase()))
  return [...new Set([...plain, ...encoded, ...withLowerCaseCodes])]
}
