// Letters that look alike share their drawing, and many files then name it by the wrong one: by a sign for a part of
// Chinese letters, or by the form that an Arabic letter or a bracket has beside others.

/** From U+2E80 on, in the order of Unicode's table of equivalent ideographs. All later ones have a compatible form. */
const IDEOGRAPHS = [
  ..."⺀厂乛乚乙亻冂𠘨刀刂卜㔾小小兀尣尢𡯂巳幺彑彐忄心扌攵⺚旡日月歺母民氵氺灬爫爫丬牛犭王𤴔目示礻𥫗糹纟罓罒㓁冗𦉫羊𦍌𦍋耂肀",
  ..."聿肉𦥑艹艹艹虎衤覀西见角𧢲讠贝𧾷车辶辶辶邑钅長镸长门𨸏阝雨青韦页风飞食𩙿飠饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟",
]
const FIRST = 0x2e80
const FORMS = /[\u2e80-\u2ef3\u2f00-\u2fd5\ufb1d-\ufdff\ufe70-\ufefc]/g
/** Of drawings that have no name at all. */
const NO_TEXT = /(?!\s)\p{Cc}/gu

/** The text with the letters that a person sees. */
export const withSeenLetters = (text: string): string =>
  text
    .replace(NO_TEXT, "")
    // Some accents that stand alone would get a blank before them.
    .replace(FORMS, (form) => IDEOGRAPHS[form.charCodeAt(0) - FIRST] ?? form.normalize("NFKC").trimStart())
