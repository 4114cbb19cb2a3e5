// Everything that needs the map library, which is loaded with this module when an app first shows a map.
import 'leaflet/dist/leaflet.css';
import './map.css';
import L from 'leaflet';
import { prefersReducedMotion } from '#base/motion.ts';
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

type ItemLayer = L.Marker | L.Path;

/** An interactive map in an element. */
export class MapView {
  readonly #map: L.Map;
  readonly #layers = L.layerGroup();
  readonly #items = new WeakMap<ItemLayer, MapItem>();
  /** By colour. */
  readonly #icons = new Map<string, L.DivIcon>();
  /** Where the items lie, and the view that the document asks for. */
  #places = '';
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

  /** Replaces all items, and moves the view to them if any lies elsewhere. */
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
    const places = JSON.stringify(data, (name, value) => (name === 'item' ? undefined : value));
    const layers = this.#layers.getLayers() as ItemLayer[];
    // If only colours and texts have changed, the layers stay, and with them the open popup and the focus.
    const kept = places === this.#places ? layers : [];
    const openPopup = layers.find(layer => layer.isPopupOpen())?.getPopup();
    if (places !== this.#places) {
      this.#layers.clearLayers();
      this.#moveTo(data);
      this.#places = places;
    }
    const show = (fresh: ItemLayer, item: MapItem, position: L.LatLngLiteral | undefined) => {
      const layer = kept.shift() ?? fresh;
      if (layer === fresh) this.#add(layer);
      else restyle(layer, fresh);
      this.#describe(layer, item, position);
      if (layer === fresh && position && openPopup?.getLatLng()?.equals(position)) layer.openPopup();
    };
    for (const { position, item } of data.markers) {
      const icon = this.#icons.getOrInsertComputed(colorOf(item), mapPinIcon);
      show(L.marker(position, { icon }), item, position);
    }
    for (const { points, item } of data.polygons) show(L.polygon(points, areaStyle(item)), item, points[0]);
    for (const { center, radius, item } of data.circles) {
      show(L.circle(center, { radius, ...areaStyle(item) }), item, center);
    }
    for (const { points, item } of data.lines) {
      show(L.polyline(points, { color: colorOf(item), weight: 3, opacity: 0.7 }), item, points[0]);
    }
  }

  #add(layer: ItemLayer): void {
    const choose = () => this.#onItemClick(this.#items.get(layer) ?? {});
    layer.on('click', choose);
    layer.on('keypress', ({ originalEvent }) => originalEvent.key === 'Enter' && choose());
    this.#layers.addLayer(layer);
  }

  #describe(layer: ItemLayer, item: MapItem, position: L.LatLngLiteral | undefined): void {
    this.#items.set(layer, item);
    const content = buildMapPopup(item);
    const popup = layer.getPopup();
    // The map moves for a popup that opens, but not for one whose text changes.
    if (popup) popup.options.autoPan = false;
    if (content) layer.bindPopup(content);
    else layer.unbindPopup();
    if (popup) popup.options.autoPan = true;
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

function restyle(layer: ItemLayer, { options }: ItemLayer): void {
  if (layer instanceof L.Path) layer.setStyle(options);
  // Also replaces the element that the mouse button may be pressed on, which would lose the click.
  else if ('icon' in options && options.icon && options.icon !== layer.options.icon) layer.setIcon(options.icon);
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
