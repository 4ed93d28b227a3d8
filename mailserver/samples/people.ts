export interface Person {
  name: string
  address: string
  /** Whether their mail program sends only plain text, or HTML as well. */
  format?: 'plain' | 'html'
}

const html = (name: string, address: string): Person => ({ name, address, format: 'html' })
const plain = (name: string, address: string): Person => ({ name, address, format: 'plain' })

// The family, who have their mail on this server.
export const mira = html('Mira Lindqvist', 'mira@tavro.test')
export const jonas = plain('Jonas Lindqvist', 'jonas@tavro.test')
export const astrid = html('Astrid Lindqvist', 'astrid@tavro.test')

// The studio where Mira works, and its clients.
export const samira = html('Samira Haddad', 'samira@fernhill.example')
export const tomasz = plain('Tomasz Wolski', 'tomasz@fernhill.example')
export const beatrix = html('Beatrix Oyelaran', 'beatrix@fernhill.example')
export const yuki = plain('田中 由紀', 'y.tanaka@midori-niwa.example')
export const helene = plain('Hélène Géraud', 'h.geraud@pepiniere-du-lac.example')
export const juergen = plain('Jürgen Weiß', 'weiss@natursteinwerk.example')

// The rowing club.
export const freya = html('Freya Nakamura-Holt', 'freya@kestrelrowing.example')
export const pete = plain('Pete Abara', 'pete.abara@example.net')
export const lotte = html('Lotte Verhoeven', 'lotte.verhoeven@example.org')

export const ruben = plain('Ruben Castellanos', 'ruben@castellanos-homes.example')
export const ines = html('Inês Marques', 'ines.marques@example.org')
export const dmitri = plain('Дмитрий Орлов', 'd.orlov@example.net')
export const noa = html('נועה ברק', 'noa.barak@example.org')

// Members of the garden pond list.
export const gwen = plain('Gwen Aldous', 'gwen.aldous@example.net')
export const ravi = plain('Ravi Menon', 'ravi@menon.example')
export const marta = plain('Marta Zielińska', 'marta.zielinska@example.org')
export const otto = plain('Otto Brandt', 'otto.brandt@example.net')
export const sunniva = plain('Sunniva Dahl', 'sunniva@dahl.example')
