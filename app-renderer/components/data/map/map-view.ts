// Everything that needs the map library, which is loaded with this module when an app first shows a map.
import 'leaflet/dist/leaflet.css';
import './map.css';
import L from 'leaflet';
import { prefersReducedMotion } from '#app-renderer/values/motion.ts';
import { textOf } from '#base/records.ts';
import { MAP_TILE_HOST } from '#rarezaz/shared/product.ts';
import { boundsPoints, type MapData, type MapItem, resolveMapColor } from './map-data.ts';

export interface MapViewOptions {
  /** A URL template with "{z}", "{x}" and "{y}". */
  readonly tiles: string | undefined;
  readonly onItemClick: (item: MapItem) => void;
}

const DEFAULT_TILES = `https://${MAP_TILE_HOST}/{z}/{x}/{y}.png`;
const ATTRIBUTION =
  '&copy; <a href="https://www.openstreetmap.org/copyright" target="_blank" rel="noopener noreferrer">OpenStreetMap</a> contributors';
const FALLBACK_PRIMARY = 'hsl(239 84% 67%)';

/** A map that never moves by itself: not after a key press, a click on its controls, or a drag. */
class StillMap extends L.Map {
  constructor(element: HTMLElement, options: L.MapOptions) {
    super(element, { ...options, zoomAnimation: false, fadeAnimation: false, inertia: false });
  }

  override panBy(offset: L.PointExpression, options?: L.PanOptions): this {
    return super.panBy(offset, { ...options, animate: false });
  }
}

/** An interactive map in an element. */
export class MapView {
  readonly #map: L.Map;
  readonly #layers = L.layerGroup();
  readonly #resizes: ResizeObserver;
  readonly #onItemClick: MapViewOptions['onItemClick'];
  /** Data that arrived while the map was hidden. Without a size, the view can't be fitted to it. */
  #pending: MapData | undefined;

  constructor(element: HTMLElement, { tiles, onItemClick }: MapViewOptions) {
    const map = new (prefersReducedMotion() ? StillMap : L.Map)(element, {
      scrollWheelZoom: true,
      worldCopyJump: true,
    });
    try {
      map.attributionControl.setPrefix(false);
      L.tileLayer(tiles || DEFAULT_TILES, { attribution: ATTRIBUTION, maxZoom: 19 }).addTo(map);
      // Throws if the tile template has an unknown placeholder.
      map.setView([20, 0], 2);
    } catch (error) {
      map.remove();
      throw error;
    }
    this.#map = map.addLayer(this.#layers);
    this.#onItemClick = onItemClick;
    this.#resizes = new ResizeObserver(() => {
      map.invalidateSize();
      if (this.#pending) this.show(this.#pending);
    });
    this.#resizes.observe(element);
  }

  /** Replaces all items and moves the view to them. */
  show(data: MapData): void {
    this.#pending = this.#map.getContainer().clientWidth === 0 ? data : undefined;
    if (this.#pending) return;
    try {
      this.#render(data);
    } catch (error) {
      // The library throws on shapes that it can't project, such as a circle far larger than the earth.
      console.error('[Map]', error);
    }
  }

  remove(): void {
    this.#resizes.disconnect();
    this.#map.remove();
  }

  #render(data: MapData): void {
    const channels = getComputedStyle(this.#map.getContainer()).getPropertyValue('--primary').trim();
    const colorOf = (item: MapItem) => resolveMapColor(item, channels ? `hsl(${channels})` : FALLBACK_PRIMARY);
    const areaStyle = (item: MapItem) => ({ color: colorOf(item), weight: 1.5, fillOpacity: 0.12 });
    const icons = new Map<string, L.DivIcon>();

    this.#layers.clearLayers();
    this.#moveTo(data);
    for (const { position, item } of data.markers) {
      const color = colorOf(item);
      const icon = icons.get(color) ?? mapPinIcon(color);
      icons.set(color, icon);
      this.#add(L.marker(position, { icon }), item, position);
    }
    for (const { points, item } of data.polygons) this.#add(L.polygon(points, areaStyle(item)), item, points[0]);
    for (const { center, radius, item } of data.circles) {
      this.#add(L.circle(center, { radius, ...areaStyle(item) }), item, center);
    }
    for (const { points, item } of data.lines) {
      this.#add(L.polyline(points, { color: colorOf(item), weight: 3, opacity: 0.7 }), item, points[0]);
    }
  }

  #add(layer: L.Marker | L.Path, item: MapItem, position: L.LatLngLiteral | undefined): void {
    const popup = buildMapPopup(item);
    if (popup) layer.bindPopup(popup);
    layer.on('click', () => this.#onItemClick(item));
    layer.on('keypress', event => {
      if (event.originalEvent.key === 'Enter') this.#onItemClick(item);
    });
    this.#layers.addLayer(layer);
    // The library makes only markers focusable, and names nothing.
    const element = layer.getElement();
    element?.setAttribute('tabindex', '0');
    element?.setAttribute('role', 'button');
    element?.setAttribute('aria-label', textOf(item.label) || `${position?.lat}, ${position?.lng}`);
  }

  #moveTo(data: MapData): void {
    const { center, zoom } = data;
    const points = boundsPoints(data);
    const [first] = points;
    // Not animated: the library ignores a new view while it is still zooming to the previous one.
    const noAnimation = { animate: false };
    if (center) this.#map.setView(center, zoom ?? 12, noAnimation);
    else if (points.length > 1) this.#map.fitBounds(L.latLngBounds(points), { ...noAnimation, padding: [24, 24] });
    else if (first) this.#map.setView(first, zoom ?? 13, noAnimation);
  }
}

/** Built from DOM nodes: the library would parse a string as HTML. */
function buildMapPopup({ label, description }: MapItem): HTMLElement | undefined {
  const block = (className: string, text = '') =>
    Object.assign(document.createElement('div'), { className, textContent: text });
  const popup = block('flex max-w-[220px] flex-col gap-[2px] *:max-w-full');
  if (textOf(label)) popup.append(block('font-semibold', textOf(label)));
  if (textOf(description)) popup.append(block('', textOf(description)));
  return popup.hasChildNodes() ? popup : undefined;
}

const PIN_OUTLINE = 'M13 0C5.82 0 0 5.82 0 13c0 9.75 13 21 13 21s13-11.25 13-21C26 5.82 20.18 0 13 0z';

/** The colour is escaped, since the primary colour comes from the document's theme unchecked. */
const mapPinIcon = (color: string): L.DivIcon =>
  L.divIcon({
    html: `<svg width="26" height="34" viewBox="0 0 26 34" aria-hidden="true"><path d="${PIN_OUTLINE}" fill="${color.replaceAll('"', '&quot;')}"/><circle cx="13" cy="13" r="4.5" fill="#fff"/></svg>`,
    className: '',
    iconSize: [26, 34],
    iconAnchor: [13, 34],
    popupAnchor: [0, -30],
  });
