interface Spelling {
  text: string
  /** The sum of its accents. */
  rarity: number
}

/**
 * Letters that people type without their accents, as in "francois", "garcia" and "muller". The languages and their
 * letters are sorted by how often that happens.
 */
const ACCENTED_LETTERS = {
  french: 'éèêôçëàâîïûùœ',
  spanish: 'íóáéúñü',
  portuguese: 'çãõáéíóêâúôà',
  czechAndSlovak: 'áířščěžýúéůťľďňôä',
  romanian: 'ăâțșşţî',
  polish: 'łśęąóćżńź',
  italian: 'àòèìùé',
  serbianAndCroatian: 'ćčšžđ',
  german: 'üöäß',
  hungarian: 'áéöóüőíúű',
  turkish: 'ıüşçğö',
  nordic: 'öäåø',
  baltic: 'ėšžąāūīųēįčęņļģķ',
  maori: 'āōēūī',
  welsh: 'ŵŷôâêîû',
  vietnamese: 'đáàưạếốôảấêệâậóắơớúờộầứíìềồọợãịểổụăùởừéựặòỏủữửỗĩỉẩũẹẻằỡèýẫẽễẳõỷỹỳẵỵ',
}
/** Vietnamese words have one syllable. Its many accents would only replace likelier spellings of longer words. */
const SYLLABLE = /^[^aeiouy]*[aeiouy]+[^aeiouy]*$/
/** Letters that Unicode doesn't divide into a letter and an accent. */
const PLAIN_LETTERS: Record<string, string> = { đ: 'd', ı: 'i', ł: 'l', ø: 'o' }
/** What people type instead of letters of other keyboards, and instead of common parts of words with several accents. */
const TYPED_PARTS = {
  dj: 'đ',
  oe: 'œ',
  ss: 'ß',
  cao: 'ção',
  coes: 'ções',
  ova: 'ová',
  osc: 'ość',
  osci: 'ości',
  lodz: 'łódź',
  nguyen: 'nguyễn',
  uo: 'ươ',
}
const MAX_FURTHER_ACCENTS = 20

/** Two common accents are as likely as a rare one. */
const languages = Object.values(ACCENTED_LETTERS).map((letters, index) => {
  const accents = Array.from(letters, (text, rank): Spelling => ({ text, rarity: 1 + Math.sqrt(rank) + index / 12 }))
  return { letters, accents: Map.groupBy(accents, ({ text }) => withoutAccents(text)) }
})

/**
 * Returns a word with the accents that it can have, beginning with the most likely spellings. If it was typed with accents,
 * it is returned without them first. Some people type only those that have their own key, as in "nuñez". After the
 * first `max` spellings, some are missing, because a long search would take too long with all of them.
 */
export function accentSpellings(word: string, max: number): string[] {
  const small = word.normalize().toLowerCase()
  const parts = Object.entries(TYPED_PARTS)
  const words = [
    small,
    ...parts.flatMap(([typed, accented]) => [small.replaceAll(typed, accented), small.replaceAll(accented, typed)]),
  ]
  const accented = [...new Set(words)].flatMap((each) =>
    languages.flatMap((language) => spellingsIn(language, each, max)),
  )
  const spellings = accented.sort((a, b) => a.rarity - b.rarity).map(({ text }) => text)
  if (withoutAccents(small) === small) return spellings
  // Capitals often lack some accents, as in "NUÑEZ" and "Echéance".
  const inCapitals = [small.replace(/[áéíóú]/g, withoutAccents), small.replace(/^./u, withoutAccents)]
  return [...words.map(withoutAccents), ...inCapitals, ...spellings.slice(0, MAX_FURTHER_ACCENTS)]
}

function spellingsIn({ letters, accents }: (typeof languages)[number], word: string, max: number): Spelling[] {
  const isPossible =
    [...word].every((letter) => letters.includes(letter) || /[a-z'’.,-]/.test(letter)) &&
    (letters !== ACCENTED_LETTERS.vietnamese || SYLLABLE.test(withoutAccents(word)))
  return isPossible ? [...word].reduce(addLetter, [{ text: '', rarity: 0 }]) : []

  function addLetter(spellings: Spelling[], letter: string): Spelling[] {
    const forms = [{ text: letter, rarity: 0 }, ...(accents.get(letter) ?? [])]
    return spellings
      .flatMap(({ text, rarity }) => forms.map((form) => ({ text: text + form.text, rarity: rarity + form.rarity })))
      .sort((a, b) => a.rarity - b.rarity)
      .slice(0, max)
  }
}

function withoutAccents(text: string): string {
  const letters = text.normalize('NFD').replace(/(?<=[a-z])\p{M}+/gu, '')
  return letters.normalize().replace(/[đıłø]/g, (letter) => PLAIN_LETTERS[letter]!)
}
