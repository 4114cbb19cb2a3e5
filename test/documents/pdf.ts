/** A one-page PDF with this content stream. Its font is named /F. */
export const pdf = (content: string, font = '/Subtype/Type1/BaseFont/Helvetica') => `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>endobj
4 0 obj<</Length ${content.length}>>stream
${content}
endstream endobj
5 0 obj<</Type/Font${font}>>endobj
trailer<</Root 1 0 R>>`;

/** A standard CJK font that isn't embedded, so that its text can only be read with the named CMap. */
export const cidFont = (name: string, cmap: string, ordering: string) =>
  `/Subtype/Type0/BaseFont/${name}/Encoding/${cmap}/DescendantFonts[<</Type/Font/Subtype/CIDFontType0` +
  `/BaseFont/${name}/CIDSystemInfo<</Registry(Adobe)/Ordering(${ordering})/Supplement 0>>>>]`;
