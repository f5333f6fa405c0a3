<?xml version="1.0"?>
<!-- Makes a stylesheet that others may have written into one that can do no harm in a page, whoever opens it: texts,
     their look and links come through; nothing that runs, loads or sends does. A click does what it does in the
     system's own stylesheets, whatever was meant to happen: it opens and closes a block.

     What isn't listed here is left out, so a new kind of element or attribute does no harm either. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:output method="xml" encoding="UTF-8"/>
<xsl:param name="script"/>             <!-- the system's own, which opens and closes blocks -->
<xsl:param name="images"/>             <!-- the address of its pictures -->
<xsl:param name="place"/>              <!-- of the stylesheet, for the files that it reads; empty: it reads none -->

<xsl:variable name="elements" select="concat(
  ' html head title body div span p br hr pre center h1 h2 h3 h4 h5 h6 b i u s em strong big small sub sup tt code font ',
  ' blockquote nobr ul ol li dl dt dd table caption colgroup col thead tbody tfoot tr th td a img ')"/>
<xsl:variable name="attributes" select="concat(
  ' class id name title alt lang dir align valign width height color bgcolor text link alink vlink size face border ',
  ' cellpadding cellspacing colspan rowspan nowrap noshade start topmargin leftmargin marginwidth marginheight ')"/>
<xsl:variable name="capitals" select="'ABCDEFGHIJKLMNOPQRSTUVWXYZ'"/>
<xsl:variable name="letters" select="'abcdefghijklmnopqrstuvwxyz'"/>

<!-- With nothing of the report in it, which would run. The icon I7 belongs to the block S7. -->
<xsl:variable name="click">ToggleView(document.getElementById('S' + this.id.substring(1)), this)</xsl:variable>

<xsl:template match="/*">
  <xsl:message terminate="yes">This is no stylesheet</xsl:message>
</xsl:template>

<xsl:template match="/xsl:stylesheet | /xsl:transform" priority="2">
  <xsl:element name="{name()}" namespace="http://www.w3.org/1999/XSL/Transform">
    <xsl:call-template name="names-of-functions"/>
    <xsl:attribute name="version">1.0</xsl:attribute>
    <xsl:if test="$place">
      <xsl:attribute name="exclude-result-prefixes">
        <xsl:value-of select="concat(@exclude-result-prefixes, ' ', @extension-element-prefixes)"/>
      </xsl:attribute>
      <xsl:attribute name="xml:base"><xsl:value-of select="$place"/></xsl:attribute>
    </xsl:if>
    <xsl:element name="xsl:output"><xsl:attribute name="method">html</xsl:attribute></xsl:element>
    <xsl:apply-templates select="xsl:*"/>
  </xsl:element>
</xsl:template>

<!-- Functions of other makers evaluate texts, so they could read files, too. Without their namespace none can be called. -->
<xsl:template name="names-of-functions">
  <xsl:if test="$place"><xsl:copy-of select="namespace::*"/></xsl:if>
</xsl:template>

<!-- The language of stylesheets -->

<xsl:template match="xsl:template | xsl:apply-templates | xsl:call-template | xsl:param | xsl:with-param | xsl:variable |
                     xsl:value-of | xsl:text | xsl:number | xsl:if | xsl:choose | xsl:when | xsl:otherwise | xsl:for-each |
                     xsl:sort | xsl:key | xsl:decimal-format | xsl:strip-space | xsl:preserve-space">
  <xsl:element name="{name()}" namespace="http://www.w3.org/1999/XSL/Transform">
    <xsl:call-template name="names-of-functions"/>
    <xsl:apply-templates select="@*[not(namespace-uri()) and name() != 'disable-output-escaping']" mode="formula"/>
    <xsl:apply-templates/>
  </xsl:element>
</xsl:template>

<xsl:template match="@*" mode="formula">
  <xsl:choose>
    <xsl:when test="not($place) and contains(translate(., ' &#9;&#10;&#13;', ''), 'document(')">
      <xsl:attribute name="{name()}">/..</xsl:attribute>
    </xsl:when>
    <xsl:otherwise><xsl:copy/></xsl:otherwise>
  </xsl:choose>
</xsl:template>

<!-- Elements of the report could be anything, but their text is only text. -->
<xsl:template match="xsl:copy-of">
  <xsl:element name="xsl:value-of"><xsl:apply-templates select="@select" mode="formula"/></xsl:element>
</xsl:template>

<!-- Other stylesheets come in here, as they couldn't be looked at later. -->
<xsl:template match="xsl:include | xsl:import">
  <xsl:apply-templates select="document(@href, .)/*/xsl:*"/>
</xsl:template>

<xsl:template match="xsl:copy | xsl:fallback"><xsl:apply-templates/></xsl:template>
<xsl:template match="xsl:*" priority="-0.4"/>

<!-- The page -->

<xsl:template match="xsl:element">
  <xsl:call-template name="element"><xsl:with-param name="name" select="@name"/></xsl:call-template>
</xsl:template>

<xsl:template match="*" name="element" priority="-0.5">
  <xsl:param name="name" select="local-name()"/>
  <xsl:variable name="known" select="translate($name, $capitals, $letters)"/>
  <xsl:choose>
    <xsl:when test="$known = 'script'"><script><xsl:value-of select="$script"/></script></xsl:when>
    <xsl:when test="$known = 'style'"><style><xsl:call-template name="style-rules"/></style></xsl:when>
    <xsl:when test="contains($elements, concat(' ', $known, ' '))">
      <xsl:element name="{$name}">
        <xsl:apply-templates select="@*" mode="page"/>
        <xsl:apply-templates/>
      </xsl:element>
    </xsl:when>
    <xsl:otherwise><xsl:apply-templates/></xsl:otherwise>
  </xsl:choose>
</xsl:template>

<!-- The functions of style rules load files, and some run; colours don't. A backslash could hide a function's name, and
     '<' ends the rules. -->
<xsl:template name="style-rules">
  <xsl:param name="rules" select="translate(., '\&lt;', '  ')"/>
  <xsl:variable name="before" select="substring-before($rules, '(')"/>
  <xsl:variable name="function" select="translate(substring($before, string-length($before) - 3), $capitals, $letters)"/>
  <xsl:choose>
    <xsl:when test="contains(translate($rules, $capitals, $letters), '@import')"/>
    <xsl:when test="contains($rules, '(')">
      <xsl:value-of select="$before"/>
      <xsl:choose>
        <xsl:when test="contains('|rgba|and |', concat('|', $function, '|')) or substring($function, 2) = 'rgb'">(</xsl:when>
        <xsl:otherwise><xsl:text> </xsl:text></xsl:otherwise>
      </xsl:choose>
      <xsl:call-template name="style-rules">
        <xsl:with-param name="rules" select="substring-after($rules, '(')"/>
      </xsl:call-template>
    </xsl:when>
    <xsl:otherwise><xsl:value-of select="$rules"/></xsl:otherwise>
  </xsl:choose>
</xsl:template>

<xsl:template match="@*" mode="page">
  <xsl:variable name="known" select="translate(name(), $capitals, $letters)"/>
  <xsl:variable name="is-fixed" select="not(contains(., '{'))"/>
  <xsl:choose>
    <xsl:when test="$known = 'onclick'">
      <xsl:attribute name="onclick"><xsl:value-of select="$click"/></xsl:attribute>
    </xsl:when>
    <xsl:when test="$known = 'style'">
      <xsl:if test="$is-fixed">
        <xsl:attribute name="style"><xsl:call-template name="style-rules"/></xsl:attribute>
      </xsl:if>
    </xsl:when>
    <xsl:when test="$known = 'href'">
      <xsl:if test="starts-with(., 'talven:') or $is-fixed and (starts-with(., '#') or starts-with(., 'http://') or
                    starts-with(., 'https://') or starts-with(., 'mailto:'))">
        <xsl:apply-templates select="." mode="formula"/>
      </xsl:if>
    </xsl:when>
    <!-- A picture of another machine would tell it who reads the report, and his password's hash. -->
    <xsl:when test="$known = 'src'">
      <xsl:if test="$is-fixed and (starts-with(., $images) and not(contains(., '..') or
                    contains(., '%') or contains(., '\') or contains(substring-after(., $images), '//')) or not(starts-with(normalize-space(.), '/') or
                    contains(., ':') or contains(., '\') or contains(., '//')))"><xsl:copy/></xsl:if>
    </xsl:when>
    <xsl:when test="contains($attributes, concat(' ', $known, ' '))">
      <xsl:apply-templates select="." mode="formula"/>
    </xsl:when>
  </xsl:choose>
</xsl:template>

<xsl:template match="xsl:attribute">
  <xsl:variable name="known" select="translate(@name, $capitals, $letters)"/>
  <xsl:choose>
    <xsl:when test="$known = 'onclick'">
      <xsl:element name="xsl:attribute"><xsl:copy-of select="@name"/><xsl:value-of select="$click"/></xsl:element>
    </xsl:when>
    <xsl:when test="contains($attributes, concat(' ', $known, ' ')) or
                    $known = 'href' and node()[1][self::text()][starts-with(., 'talven:')]">
      <xsl:element name="xsl:attribute">
        <xsl:copy-of select="@name"/>
        <xsl:apply-templates/>
      </xsl:element>
    </xsl:when>
  </xsl:choose>
</xsl:template>
</xsl:stylesheet>
